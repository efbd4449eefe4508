import { opendir, readFile, writeFile } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { getFiles, importFile, removeFile } from './file.ts'
import { createFolder, getFolder, lookAtFolders } from './folder.ts'
import { getPathToUserContent } from './paths.ts'
import { forgetTree } from './records/forget.ts'
import { away } from './testing/away.ts'
import { upload } from './testing/content.ts'
import { useTestContent } from './testing/setup.ts'

vi.mock('node:fs', async (load) => (await import('./testing/away.ts')).withoutAway(await load()))
vi.mock('node:fs/promises', async (load) => {
  const disk = await load<typeof import('node:fs/promises')>()
  return { ...disk, opendir: vi.fn(disk.opendir) }
})

useTestContent()

test('nobody takes a folder for empty that a network drive has lost for a moment', async () => {
  await createFolder({ path_to_type: 'spaces', data: { requested_slug: 'ours' } })
  for (const list of [() => lookAtFolders('spaces'), () => getFiles({ path_to_folder: 'spaces/ours' })]) {
    vi.mocked(opendir).mockRejectedValueOnce(Object.assign(new Error('lost'), { code: 'ESTALE' }))
    await expect(list()).rejects.toThrow('lost')
  }
})

test('what can’t be read for a moment stays in its place and comes back', async () => {
  const path_to_folder = 'spaces/ours'
  await createFolder({ path_to_type: 'spaces', data: { title: 'Ours', requested_slug: 'ours' } })
  await importFile({ path_to_folder, req: upload('notes.md', 'words') })
  const path_to_meta = `${path_to_folder}/notes.md.meta.txt`
  for (const name of ['notes.md', 'notes.md.meta.txt', 'meta.txt'])
    away.add(getPathToUserContent(path_to_folder, name))

  expect(await lookAtFolders('spaces')).toEqual([
    { $path: path_to_folder, $cant_be_read: 'cant_be_read_now' },
  ])
  await expect(getFolder({ path_to_folder })).rejects.toMatchObject({ code: 'cant_be_read_now' })
  expect(await getFiles({ path_to_folder })).toMatchObject([
    { $path: path_to_meta, $cant_be_read: 'cant_be_read_now' },
  ])
  await expect(removeFile({ path_to_meta })).rejects.toMatchObject({ code: 'cant_be_read_now' })

  away.clear()
  expect(await lookAtFolders('spaces')).toMatchObject([{ title: 'Ours' }])
  expect(await getFiles({ path_to_folder })).toMatchObject([{ $path: path_to_meta, $content: 'words' }])
})

test('a folder whose record is damaged is still listed, without a word of what it holds', async () => {
  const path_to_folder = 'spaces/private'
  const data = { title: 'Ours', requested_slug: 'private', $status: 'private' }
  await createFolder({ path_to_type: 'spaces', data })
  const record = getPathToUserContent(path_to_folder, 'meta.txt')
  const backup = await readFile(record, 'utf8')
  for (const damaged of ['', '\0'.repeat(40), `${backup}\ntitle = `]) {
    await writeFile(record, damaged)
    forgetTree(path_to_folder)
    expect(await lookAtFolders('spaces')).toContainEqual({
      $path: path_to_folder,
      $cant_be_read: 'record_is_damaged',
    })
    await expect(getFolder({ path_to_folder })).rejects.toMatchObject({ code: 'record_is_damaged' })
  }
  await writeFile(record, backup)
  expect(await getFolder({ path_to_folder })).toMatchObject({ title: 'Ours' })
})
