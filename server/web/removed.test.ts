import { existsSync } from 'node:fs'
import { readdir, readFile, symlink, writeFile } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'
import type { Request, Response } from 'express'
import { beforeEach, expect, test, vi } from 'vitest'
import { guard } from './guard.ts'
import { demandOpenMedias, demandPresentMedias, pathsIn } from '../rights/medias.ts'
import { runtime } from '../runtime.ts'
import { binCleanup } from '../store/disk/bin-cleanup.ts'
import { withMedias } from '../store/disk/removed.ts'
import { getFiles, importFile, removeFile, restoreFileFromBin, updateFile } from '../store/file.ts'
import { copyFolder, createFolder } from '../store/folder.ts'
import { getPathToUserContent } from '../store/paths.ts'
import { upload } from '../store/testing/content.ts'
import { useTestContent } from '../store/testing/setup.ts'

/** What a program has open, as Windows would keep it. */
const held = vi.hoisted(() => new Set<string>())
vi.mock('node:fs/promises', async (load) => {
  const fs = await load<typeof import('node:fs/promises')>()
  const rm: typeof fs.rm = async (full_path, options) => {
    if (held.has(String(full_path))) throw Object.assign(new Error('Held'), { code: 'EBUSY' })
    return fs.rm(full_path, options)
  }
  return { ...fs, default: { ...fs, rm }, rm }
})

const path_to_folder = 'spaces/s/projects/p'
const photo = () => getPathToUserContent(path_to_folder, 'a.jpg')
const path_to_meta = `${path_to_folder}/a.jpg.meta.txt`
const add = () => importFile({ path_to_folder, req: upload('a.jpg', 'photo') })
const left = async () => (await readdir(getPathToUserContent(path_to_folder))).sort()

function opens(address: string): boolean {
  const next = vi.fn()
  const response = { status: () => response, type: () => response, send: () => response, set: () => response }
  guard({ path: address, query: {} } as Request, response as unknown as Response, next)
  return next.mock.calls.length > 0
}

useTestContent(async () => {
  await createFolder({ path_to_type: 'spaces', data: { requested_slug: 's' } })
  await createFolder({ path_to_type: 'spaces/s/projects', data: { requested_slug: 'p' } })
  await add()
})
beforeEach(() => held.clear())

test('a removed photo that a program holds is closed at once, and goes when it can', async () => {
  const addresses = [`/${path_to_folder}/a.jpg`, `/thumbs/${path_to_folder}/a.jpg.50.jpeg`]
  expect(addresses.map(opens)).toEqual([true, true])
  held.add(photo())
  await removeFile({ path_to_meta })
  expect(existsSync(photo())).toBe(true)
  expect(addresses.map(opens)).toEqual([false, false])
  expect(await getFiles({ path_to_folder })).toEqual([])

  const path_to_copy = await copyFolder({
    path_to_source_folder: path_to_folder,
    path_to_destination_type: 'spaces/s/projects',
  })
  expect(await readdir(getPathToUserContent(path_to_copy))).not.toContain('a.jpg')
  expect((await add()).meta_filename).toBe('a-1.jpg.meta.txt')
  const shown = updateFile({
    path_to_meta: `${path_to_folder}/a-1.jpg.meta.txt`,
    data: { $media_filename: 'a.jpg' },
  })
  await expect(shown).rejects.toMatchObject({ code: 'ENOENT' })

  // as after a restart
  held.clear()
  await binCleanup.cleanupBins()
  expect(await left()).toEqual(['_bin', 'a-1.jpg', 'a-1.jpg.meta.txt', 'meta.txt'])
  await restoreFileFromBin({ path_to_folder, meta_filename: 'a.jpg.meta.txt' })
  expect(addresses.map(opens)).toEqual([true, true])
})

test('what somebody put in the place of a removed file is kept', async () => {
  held.add(photo())
  await removeFile({ path_to_meta })
  held.clear()
  await writeFile(photo(), 'saved by another program')
  await binCleanup.cleanupBins()
  expect(await readFile(photo(), 'utf8')).toBe('saved by another program')
  expect(opens(`/${path_to_folder}/a.jpg`)).toBe(false)

  await writeFile(`${photo()}.meta.txt`, '"$media_filename" = "a.jpg"')
  await binCleanup.cleanupBins()
  expect(opens(`/${path_to_folder}/a.jpg`)).toBe(true)
})

test('a film that is being made keeps its medias to the end', async () => {
  await withMedias(async () => {
    await removeFile({ path_to_meta })
    expect(await readFile(photo(), 'utf8')).toBe('photo')
    expect(opens(`/${path_to_folder}/a.jpg`)).toBe(false)
    const another = demandPresentMedias(pathsIn({ base_media_path: `/${path_to_folder}/a.jpg` }))
    await expect(another).rejects.toMatchObject({ code: 'media_is_missing' })
  })
  await binCleanup.cleanupBins()
  expect(await left()).toEqual(['_bin', 'meta.txt'])
})

test('no film shows what was removed, also where the disk takes other names for the same', async () => {
  await removeFile({ path_to_meta })
  // links open things by another name, as Windows and macOS do
  await symlink('meta.txt', getPathToUserContent('META.TXT'))
  runtime.pathToUserContent += '/' // a disk is looked at once
  const others = ['S', 's. ', 's\u200d']
  for (const other of others) await symlink('s', getPathToUserContent(`spaces/${other}`))
  const use = (base_media_path: string) => demandOpenMedias(pathsIn({ base_media_path }), undefined)
  for (const space of ['s', ...others])
    await expect(use(`spaces/${space}/projects/p/_bin/a.jpg`)).rejects.toThrow()
  await use('chats/cows/pigs')
})

test('whoever names thousands of medias for a film holds up nobody', async () => {
  const named = (count: number) => Array.from({ length: count }, (_, place) => `chats/cows/${place}`)
  expect(() => pathsIn(named(100_000))).toThrow('so many medias')
  expect(() => pathsIn(Array(100_000).fill('a.jpg'))).toThrow('so many medias')
  let rounds = 0
  const counting = setInterval(() => rounds++, 1)
  await demandOpenMedias(named(10_000), undefined)
  clearInterval(counting)
  expect(rounds).toBeGreaterThan(3)
})

test('what is removed again while a film is being made goes in the end, too', async () => {
  await withMedias(async () => {
    await removeFile({ path_to_meta })
    await pause(20)
    await restoreFileFromBin({ path_to_folder, meta_filename: 'a.jpg.meta.txt' })
    await removeFile({ path_to_meta })
  })
  await binCleanup.cleanupBins()
  expect(await left()).toEqual(['_bin', 'meta.txt'])
})
