import { beforeEach, expect, test, vi } from 'vitest'
import { importFile } from '../../store/file.ts'
import { createFolder } from '../../store/folder.ts'
import { getPathToUserContent } from '../../store/paths.ts'
import { upload } from '../../store/testing/content.ts'
import { useTestContent } from '../../store/testing/setup.ts'
import { mediasAlong } from './publication-medias.ts'

/** What a sync program has taken away for a while. */
const away = vi.hoisted(() => new Set<string>())
vi.mock('node:fs', async (load) => {
  const fs = await load<typeof import('node:fs')>()
  const readFileSync = ((full_path: string, options: 'utf8') => {
    if (away.has(full_path)) throw Object.assign(new Error('Away'), { code: 'EIO' })
    return fs.readFileSync(full_path, options)
  }) as unknown as typeof fs.readFileSync
  return { ...fs, default: { ...fs, readFileSync }, readFileSync }
})

useTestContent()

const book = 'spaces/s/projects/from/publications/book'
const to = 'spaces/s/projects/to'

beforeEach(async () => {
  const make = (path_to_type: string, slug: string) =>
    createFolder({ path_to_type, data: { title: slug, requested_slug: slug } })
  await make('spaces', 's')
  for (const project of ['from', 'to']) await make('spaces/s/projects', project)
  await make('spaces/s/projects/from/publications', 'book')
})

test('a publication stays where it is while nobody can read what it shows', async () => {
  await importFile({ path_to_folder: book, req: upload('a.md', 'words') })
  away.add(getPathToUserContent(book, 'a.md.meta.txt'))

  const medias = mediasAlong(book, to, undefined)
  await medias.bring()
  expect(medias.left()).toEqual({ medias: ['a.md'], code: 'cant_be_read_now' })
})

test('others get through while thousands of medias are sought', async () => {
  const names = Array.from({ length: 3000 }, (_, n) => `${n}.jpg.meta.txt`)
  await importFile({ path_to_folder: book, req: upload('b.md', names.join(' ')) })
  let requests = 0
  const others = setInterval(() => requests++)
  await mediasAlong(book, to, undefined).bring()
  clearInterval(others)
  expect(requests).toBeGreaterThan(20)
})
