import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { unless } from '#common/errors.ts'
import { ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { appendFlushed, writeWhole } from '../disk/aside.ts'
import { patiently } from '../disk/patience.ts'
import { sideBySide } from '../disk/slices.ts'
import { FOLDER_META } from '../meta-file.ts'
import { binOf, getPathToType, getPathToUserContent } from '../paths.ts'
import { firstFree, slug } from '../records/names.ts'
import { schemaItemOf } from '../schema.ts'
import { getFolderSlugs } from './read.ts'

export const ACCOUNTS: ContentPath = 'authors'
/**
 * Rights name people by their account's path, so nobody may get the path of somebody who left. Here stands a line for
 * each account from its beginning on, since people also remove accounts by hand.
 */
const GIVEN_FILENAME = '.retired-slugs.txt'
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

  const names_person = path_to_type === ACCOUNTS && mode !== 'restore'
  const given = names_person ? await getGivenSlugs() : []
  const taken = new Set([...living, ...given].map((name) => name.toLowerCase()))
  const found = firstFree(mode === 'copy' ? `${wished}-copy` : wished, (name) =>
    taken.has(name.toLowerCase()),
  )
  if (names_person) await noteGiven([found])
  return found
}

/** The slug that a client asks for, when it does. */
export const requestedSlug = (requested_slug: unknown) => slug(requested_slug || '')

const pathToGiven = () => path.join(getPathToType(ACCOUNTS), GIVEN_FILENAME)

const noteGiven = (slugs: string[]) =>
  appendFlushed(pathToGiven(), slugs.map((folder_slug) => `${folder_slug}\n`).join(''))

/** Notes all accounts that are there, however they came. To be called before anybody can sign up. */
export async function noteAccounts() {
  if (!existsSync(pathToGiven())) await noteFormerAccounts()
  const noted = new Set(await readGiven())
  const present = await Promise.all([ACCOUNTS, binOf(ACCOUNTS)].map(getFolderSlugs))
  const missing = present.flat().filter((name) => !noted.has(name))
  if (missing.length > 0) await noteGiven(missing)
}

/**
 * Before this was noted, people left whom folders and messages still name. Whoever signed up under such a name would be
 * taken for them, even for an administrator.
 */
async function noteFormerAccounts() {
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
  await writeWhole(pathToGiven(), [...named, ''].join('\n'))
}

async function readGiven(): Promise<string[]> {
  const text = await patiently(() => readFile(pathToGiven(), 'utf8')).catch(unless('ENOENT'))
  return text?.split('\n') ?? []
}

const getGivenSlugs = async () => [...(await getFolderSlugs(binOf(ACCOUNTS))), ...(await readGiven())]

async function nextSequentialSlug(
  path_to_type: ContentPath,
  living: string[],
  start?: number,
): Promise<string> {
  const full_path = getPathToType(path_to_type)
  const state = path.join(full_path, SEQUENCE_FILENAME)
  const last_id = await readFile(state, 'utf8').then(
    (text) => positive(JSON.parse(text).last_id),
    () => 0,
  )
  // after a longer one, which somebody gave by hand, there may be no next number
  const numbers = living.filter((name) => /^[0-9]{1,15}$/.test(name)).map(Number)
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
