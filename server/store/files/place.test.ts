import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { isRemoved } from '../disk/removed.ts'
import { giveWay } from '../disk/slices.ts'
import { copyFile, importFile, removeFile, restoreFileFromBin } from '../file.ts'
import { createFolder } from '../folder.ts'
import { getPathToUserContent } from '../paths.ts'
import { upload } from '../testing/content.ts'
import { useTestContent } from '../testing/setup.ts'

/** Looks at the disk before each change of it, as a start after a crash would. */
const before = vi.hoisted(() => ({ change: () => {} }))
vi.mock('node:fs/promises', async (load) => {
  const fs = await load<typeof import('node:fs/promises')>()
  const watched = (name: 'rename' | 'rm' | 'link' | 'copyFile' | 'utimes') => ({
    [name]: (...args: unknown[]) => {
      before.change()
      return (fs[name] as (...args: unknown[]) => Promise<void>)(...args)
    },
  })
  const changes = [watched('rename'), watched('rm'), watched('link'), watched('copyFile'), watched('utimes')]
  return Object.assign({ ...fs }, ...changes)
})

vi.mock('node:fs', async (load) => {
  const fs = await load<typeof import('node:fs')>()
  return { ...fs, existsSync: vi.fn(fs.existsSync) }
})
vi.mock('../disk/slices.ts', async (load) => {
  const slices = await load<typeof import('../disk/slices.ts')>()
  return { ...slices, giveWay: vi.fn(slices.giveWay) }
})

useTestContent()

test('others go on while a photo comes to thousands of its name', async () => {
  const path_to_folder = 'spaces/full'
  await createFolder({ path_to_type: 'spaces', data: { title: 'Full', requested_slug: 'full' } })
  for (let n = 0; n < 5000; n++) writeFileSync(getPathToUserContent(path_to_folder, `hen-${n}.jpg`), '')
  writeFileSync(getPathToUserContent(path_to_folder, 'hen.jpg'), '')
  for (const spy of [existsSync, giveWay]) vi.mocked<(...args: never[]) => unknown>(spy).mockClear()
  const { meta_filename } = await importFile({ path_to_folder, req: upload('hen.jpg', 'a hen') })
  expect(meta_filename).toBe('hen-5000.jpg.meta.txt')
  // the disk isn't asked for each name
  expect(vi.mocked(existsSync).mock.calls.length).toBeLessThan(100)
  expect(vi.mocked(giveWay).mock.calls.length).toBeGreaterThan(10)
})

test('at each moment a photo is closed, or there with its record', async () => {
  const path_to_folder = 'spaces/ours'
  await createFolder({ path_to_type: 'spaces', data: { title: 'Ours', requested_slug: 'ours' } })
  const at = (name: string) => getPathToUserContent(path_to_folder, name)
  const faults: string[] = []
  let moments = 0
  before.change = () => {
    moments++
    for (const name of readdirSync(getPathToUserContent(path_to_folder)).filter((name) =>
      /^\w.*g$/.test(name),
    ))
      if (existsSync(at(`${name}.meta.txt`)) === isRemoved(at(name))) faults.push(`${moments}: ${name}`)
  }

  await importFile({ path_to_folder, req: upload('hen.jpg', 'a hen') })
  const hen = { path_to_folder, meta_filename: 'hen.jpg.meta.txt' }
  const path_to_meta = `${path_to_folder}/${hen.meta_filename}`
  for (let time = 1; time <= 2; time++) {
    await removeFile({ path_to_meta })
    expect(await restoreFileFromBin(hen)).toBe(hen.meta_filename)
  }
  await copyFile({ path_to_meta, path_to_destination_folder: path_to_folder })

  expect(moments).toBeGreaterThan(20)
  expect(faults).toEqual([])
  expect(await readFile(at('hen-1.jpg'), 'utf8')).toBe('a hen')
})
