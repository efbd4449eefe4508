import { beforeEach, expect, test, vi } from 'vitest'
import { getFiles, importFile } from '../../store/file.ts'
import { createFolder, updateFolder } from '../../store/folder.ts'
import { getPathToUserContent } from '../../store/paths.ts'
import { away } from '../../store/testing/away.ts'
import { sent, upload } from '../../store/testing/content.ts'
import { useTestContent } from '../../store/testing/setup.ts'
import { mediasAlong } from './publication-medias.ts'

vi.mock('node:fs', async (load) => (await import('../../store/testing/away.ts')).withoutAway(await load()))

useTestContent()

const book = 'spaces/s/projects/from/publications/book'
const [from, to] = ['spaces/s/projects/from', 'spaces/s/projects/to']
const person = 'authors/mia'
const caller = { person, from: '', header: 'read' } as const

beforeEach(async () => {
  const make = (path_to_type: string, slug: string) =>
    createFolder({ path_to_type, data: { title: slug, requested_slug: slug, $admins: [person] } })
  await make('spaces', 's')
  for (const project of ['from', 'to']) await make('spaces/s/projects', project)
  await make(`${from}/publications`, 'book')
})

test('a publication stays where it is while nobody can read what it shows', async () => {
  await importFile({ path_to_folder: book, req: upload('a.md', 'words') })
  away.add(getPathToUserContent(book, 'a.md.meta.txt'))

  const medias = mediasAlong(book, to, caller)
  await medias.bring()
  expect(medias.left()).toEqual({ medias: ['a.md'], code: 'cant_be_read_now' })
})

test('who is shut out meanwhile takes nothing more along', async () => {
  const show = (name: string) =>
    importFile({ path_to_folder: book, req: sent({ source_medias: [{ meta_filename_in_project: name }] }) })
  for (const name of ['a.txt', 'b.txt']) await importFile({ path_to_folder: from, req: upload(name, name) })
  await show('a.txt.meta.txt')
  const medias = mediasAlong(book, to, caller)
  await medias.bring()
  await updateFolder({ path_to_folder: 'spaces/s', data: { $admins: [] } })
  await updateFolder({ path_to_folder: from, data: { $status: 'private', $admins: [] } })
  await show('b.txt.meta.txt')
  await medias.bring()
  expect(await getFiles({ path_to_folder: to })).toMatchObject([{ $content: 'a.txt' }])
})

test('others get through while thousands of medias are sought', async () => {
  const names = Array.from({ length: 3000 }, (_, n) => `${n}.jpg.meta.txt`)
  await importFile({ path_to_folder: book, req: upload('b.md', names.join(' ')) })
  let requests = 0
  const others = setInterval(() => requests++)
  await mediasAlong(book, to, caller).bring()
  clearInterval(others)
  expect(requests).toBeGreaterThan(20)
})
