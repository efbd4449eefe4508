import { mkdir, readdir, symlink, writeFile } from 'node:fs/promises'
import { IncomingMessage, ServerResponse } from 'node:http'
import { Socket } from 'node:net'
import { beforeEach, expect, test, vi } from 'vitest'
import { codeOf } from '#common/errors.ts'
import { getFiles, getFilesBin, importFile, removeFile, restoreFileFromBin, updateFile } from '../file.ts'
import {
  copyFolder,
  createFolder,
  lookAtFolders,
  moveFolder,
  removeFolder,
  restoreFromBin,
} from '../folder.ts'
import { getPathToUserContent } from '../paths.ts'
import { upload } from '../testing/content.ts'
import { useTestContent } from '../testing/setup.ts'
import { discard } from './patience.ts'
import { noteReader } from './readers.ts'

/** Each file is held when somebody first wants to rename or remove it, as virus scanners hold what is new. */
const held = vi.hoisted(() => new Set<string>())
/** A film that somebody paused holds its folder until its response ends. */
const paused = vi.hoisted(() => ({ in: '' }))
vi.mock('node:fs/promises', async (load) => {
  const fs = await load<typeof import('node:fs/promises')>()
  const stumble = (full_path: string) => {
    if (held.has(full_path) && full_path !== paused.in) return
    held.add(full_path)
    throw Object.assign(new Error(`Held: ${full_path}`), { code: 'EBUSY' })
  }
  const rename: typeof fs.rename = async (from, to) => {
    stumble(String(from))
    return fs.rename(from, to)
  }
  const rm: typeof fs.rm = async (full_path, options) => {
    stumble(String(full_path))
    return fs.rm(full_path, options)
  }
  return { ...fs, default: { ...fs, rename, rm }, rename, rm }
})

const path_to_type = 'spaces/ours/projects'
useTestContent(async () => {
  for (const slug of ['ours', 'others'])
    await createFolder({ path_to_type: 'spaces', data: { requested_slug: slug } })
})
beforeEach(() => held.clear())

test('what others hold for a moment is neither lost nor there twice', async () => {
  await createFolder({ path_to_type, data: { requested_slug: 'p' } })
  const path_to_folder = `${path_to_type}/p`
  await importFile({ path_to_folder, req: upload('text.md', 'one') })
  const path_to_meta = `${path_to_folder}/text.md.meta.txt`
  await updateFile({ path_to_meta, data: { $content: 'two' } })
  await removeFile({ path_to_meta })
  await restoreFileFromBin({ path_to_folder, meta_filename: 'text.md.meta.txt' })
  expect(await getFiles({ path_to_folder })).toMatchObject([{ $path: path_to_meta, $content: 'two' }])
  expect((await getFilesBin({ path_to_folder })).items).toEqual([])

  await copyFolder({ path_to_source_folder: path_to_folder, path_to_destination_type: path_to_type })
  await removeFolder({ path_to_folder })
  await restoreFromBin({ path_to_folder_in_bin: `${path_to_type}/_bin/p` })
  await moveFolder({ path_to_folder, path_to_destination_type: 'spaces/others/projects' })
  expect(await lookAtFolders(path_to_type)).toMatchObject([{ $path: `${path_to_type}/p-copy` }])
  expect(await getFiles({ path_to_folder: 'spaces/others/projects/p' })).toHaveLength(1)

  const left = await readdir(getPathToUserContent('.'), { recursive: true })
  expect(left.filter((name) => name.includes('.aside-'))).toEqual([])
  expect(held.size).toBeGreaterThan(10)
})

test('a folder that a program has open keeps nobody else waiting', async () => {
  await createFolder({ path_to_type, data: { requested_slug: 'open' } })
  paused.in = getPathToUserContent(path_to_type, 'open')
  const outcome = removeFolder({ path_to_folder: `${path_to_type}/open` }).then(() => 'removed', codeOf)
  await createFolder({ path_to_type, data: { requested_slug: 'other' } })
  expect(await Promise.race([outcome, 'still trying'])).toBe('still trying')
  expect(await outcome).toBe('EBUSY')
  expect(await lookAtFolders(path_to_type)).toHaveLength(2)
})

test('a folder leaves its place though somebody has paused a film in it', async () => {
  await createFolder({ path_to_type, data: { requested_slug: 'films' } })
  paused.in = getPathToUserContent(path_to_type, 'films')
  const response = new ServerResponse(new IncomingMessage(new Socket()))
  response.once('close', () => (paused.in = ''))
  noteReader(getPathToUserContent(path_to_type, 'films', 'film.mp4'), () => response.destroy())
  const other = new ServerResponse(new IncomingMessage(new Socket()))
  noteReader(getPathToUserContent(path_to_type, 'films-2', 'film.mp4'), () => other.destroy())
  await removeFolder({ path_to_folder: `${path_to_type}/films` })
  expect(response.destroyed).toBe(true)
  expect(other.destroyed).toBe(false)
})

test('of a link to a folder elsewhere, only the link is deleted', async () => {
  const [elsewhere, folder] = ['elsewhere', 'folder'].map((name) => getPathToUserContent(name)) as [
    string,
    string,
  ]
  for (const path of [elsewhere, folder]) await mkdir(path)
  await writeFile(`${elsewhere}/film.mp4`, 'x')
  for (const link of [`${folder}/inner`, `${folder}-link`]) {
    await symlink(elsewhere, link, 'junction')
    await discard(link.replace('/inner', ''))
  }
  expect(await readdir(elsewhere)).toEqual(['film.mp4'])
  expect(await readdir(getPathToUserContent('.'))).not.toContain('folder-link')
})
