import { existsSync } from 'node:fs'
import { appendFile, mkdir, readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { unless } from '#common/errors.ts'
import { ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { writeWhole } from '../disk/aside.ts'
import { patiently } from '../disk/patience.ts'
import { sideBySide } from '../disk/slices.ts'
import { FOLDER_META } from '../meta-file.ts'
import { binOf, getPathToType, getPathToUserContent } from '../paths.ts'
import { firstFree, slug } from '../records/names.ts'
import { schemaItemOf } from '../schema.ts'
import { getFolderSlugs } from './read.ts'

/** Rights name people by their account's path, so nobody may get the path of somebody who left. */
export const ACCOUNTS: ContentPath = 'authors'
const RETIRED_FILENAME = '.retired-slugs.txt'
const SEQUENCE_FILENAME = '.slug-sequence.json'

export interface WishedSlug {
  path_to_type: ContentPath
  mode: 'create' | 'copy' | 'move' | 'restore'
  wished: string
}

/** Finds a name for a new folder of a type; to be called, and the folder put in place, in the type's turn. */
export async function allocateNewFolderSlug({ path_to_type, mode, wished }: WishedSlug): Promise<string> {
  const item = schemaItemOf(path_to_type)
  const living = await getFolderSlugs(path_to_type)
  if (item.slug_naming === 'sequence' && (mode === 'create' || mode === 'copy'))
    return nextSequentialSlug(path_to_type, living, item.slug_sequence_start)

  const retired = mode === 'restore' ? [] : await getRetiredSlugs(path_to_type)
  const taken = new Set([...living, ...retired].map((name) => name.toLowerCase()))
  return firstFree(mode === 'copy' ? `${wished}-copy` : wished, (name) => taken.has(name.toLowerCase()))
}

/** The slug that a client asks for, when it does. */
export const requestedSlug = (requested_slug: unknown) => slug(requested_slug || '')

/** To be called before an account goes, to its bin or for good. */
export async function retireSlug(path_to_type: ContentPath, folder_slug: string) {
  if (path_to_type !== ACCOUNTS) return
  const full_path = path.join(getPathToType(path_to_type), RETIRED_FILENAME)
  await patiently(() => appendFile(full_path, `${folder_slug}\n`))
}

/**
 * Before this was noted, people left whom folders and messages still name. Whoever signed up under such a name would be
 * taken for them, even for an administrator. To be called before anybody can.
 */
export async function retireFormerSlugs() {
  const retired = path.join(getPathToType(ACCOUNTS), RETIRED_FILENAME)
  if (existsSync(retired)) return
  const named = new Set<string>()
  // one damaged file is no reason not to start
  const skip = (error: unknown) =>
    void dev.error('People who are named there may come back as somebody else:', error)
  const readNames = async (full_path: string) => {
    const text = await patiently(() => readFile(full_path, 'utf8')).catch(skip)
    for (const [, name] of text?.matchAll(/["']authors\/([^"'/\s]+)["']/g) ?? []) named.add(name!)
  }
  await readNames(getPathToUserContent(FOLDER_META))
  for (const type of Object.keys(schemaItemOf(ROOT).$folders ?? {})) {
    const isMeta = type === 'chats' ? /meta\.txt$/ : /^meta\.txt$/
    // each folder by itself: a network drive keeps some of its own there, which nobody else may open
    const readFolder = async (folder: string): Promise<void> => {
      const entries = (await readdir(folder, { withFileTypes: true }).catch(skip)) ?? []
      const metas = entries.filter((entry) => !entry.isDirectory() && isMeta.test(entry.name))
      await sideBySide(metas, ({ name }) => readNames(path.join(folder, name)))
      const folders = entries.filter((entry) => entry.isDirectory())
      await sideBySide(folders, ({ name }) => readFolder(path.join(folder, name)))
    }
    if (existsSync(getPathToType(type))) await readFolder(getPathToType(type))
  }
  await mkdirOfType(ACCOUNTS)
  await writeWhole(retired, [...named, ''].join('\n'))
}

async function getRetiredSlugs(path_to_type: ContentPath): Promise<string[]> {
  if (path_to_type !== ACCOUNTS) return []
  const binned = await getFolderSlugs(binOf(path_to_type))
  const retired = await readFile(path.join(getPathToType(path_to_type), RETIRED_FILENAME), 'utf8').catch(
    unless('ENOENT'),
  )
  return [...binned, ...(retired?.split('\n') ?? [])]
}

async function nextSequentialSlug(path_to_type: ContentPath, living: string[], start = 1): Promise<string> {
  const full_path = getPathToType(path_to_type)
  const state = path.join(full_path, SEQUENCE_FILENAME)
  const last_id = await readFile(state, 'utf8').then(
    (text) => positive(JSON.parse(text).last_id),
    () => 0,
  )
  const numbers = living.filter((name) => /^[0-9]+$/.test(name)).map(Number)
  let next = 1 + numbers.reduce((a, b) => Math.max(a, b), Math.max((positive(start) || 1) - 1, last_id))
  while (living.includes(String(next))) next++

  await mkdirOfType(path_to_type)
  await writeWhole(state, JSON.stringify({ last_id: next }, null, 2))
  return String(next)
}

const positive = (value: unknown) =>
  Number.isSafeInteger(value) && (value as number) > 0 ? (value as number) : 0

/** A type's directory comes with its first folder, but never without the folder that holds it. */
export async function mkdirOfType(path_to_type: ContentPath) {
  await mkdir(getPathToType(path_to_type)).catch(unless('EEXIST'))
}
