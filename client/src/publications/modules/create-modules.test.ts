/*
 * Checks what is sent to the server when modules are made from medias, texts, tables and shapes,
 * and what is removed again when that fails. All calls of `api` are mocked; the fields of each new
 * module are collected in `made`, where the tests read them in order of creation.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Fields } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { createFromMedias, createShape, createTable, createText } from './create-modules.ts'

const project = 'spaces/s/projects/p'
const publication_path = `${project}/publications/story`
const $location = { latitude: 48, longitude: 2 }

const photo = { $path: `${project}/photo`, $type: 'image', $infos: { ratio: 0.75 }, $location } as const
const text = { $path: `${project}/text`, $type: 'text' } as const

const made: Fields[] = []
// Mocks are restored and set anew each time, so a refusal that one test sets up doesn't reach the
// next.
beforeEach(() => {
  made.length = 0
  vi.restoreAllMocks()
  vi.spyOn(api, 'copyFile').mockImplementation(async ({ path }) => `${path.split('/').at(-1)}-copy`)
  vi.spyOn(api, 'uploadFile').mockImplementation(async ({ additional_meta = {} }) => {
    // `push` returns the new length, so the names count up from `module-1`.
    const meta_filename = `module-${made.push(additional_meta)}`
    return { meta_filename, uploaded_meta: { $path: meta_filename } }
  })
  vi.spyOn(api, 'uploadText').mockResolvedValue({ meta_filename: 'own', uploaded_meta: { $path: 'own' } })
  vi.spyOn(api, 'deleteItems').mockResolvedValue({ success: [], failed: [] })
})

test('medias that are picked together stand in one module; texts are copied, photos stay in the project', async () => {
  // The one module takes its location from the first media, here the photo.
  expect(await createFromMedias({ publication_path }, [photo, text])).toEqual(['module-1'])
  expect(made).toEqual([
    {
      requested_slug: 'module',
      module_type: 'mosaic',
      source_medias: [{ meta_filename_in_project: 'photo' }, { meta_filename: 'text-copy' }],
      location: $location,
    },
  ])
})

test('on a page every media has a module of its own, as high as its picture', async () => {
  const page = {
    publication_path,
    context: 'page_by_page',
    pre_addtl_meta: { width: 200, height: 9, page_id: 'a' },
  }
  expect(await createFromMedias(page, [photo, text])).toEqual(['module-1', 'module-2'])
  // The photo's height is its width times its ratio, 200 × 0.75 = 150. The text has no ratio, so
  // no height is worked out and the 9 of the destination stays.
  expect(made.map(({ module_type, height }) => [module_type, height])).toEqual([
    ['mosaic', 150],
    ['text', 9],
  ])
})

test('a map’s place goes before the one of the photo, and a shape’s colour before the host’s', async () => {
  const clicked = { latitude: 1, longitude: 1 }
  await createFromMedias({ publication_path, post_addtl_meta: { location: clicked } }, [photo])
  // Fields of `pre_addtl_meta` give way to those the shape is made with, so red is replaced while
  // `x` is kept; `post_addtl_meta` above wins over both.
  await createShape({ publication_path, pre_addtl_meta: { background_color: 'red', x: 1 } }, 'ellipsis')
  expect(made[0]!.location).toEqual(clicked)
  expect(made[1]).toMatchObject({ background_color: '#1d327f', x: 1, source_medias: [] })
})

test.each([
  ['text', createText],
  ['table', createTable],
])('a %s whose module can’t be made goes again', async (_what, create) => {
  // The media is uploaded before the module that refers to it, so this refusal leaves a media that
  // belongs to no module.
  vi.mocked(api.uploadFile).mockRejectedValue({ code: 'not_allowed' })
  const stored = { $path: publication_path, $files: [{ $path: `${publication_path}/own` }] }
  vi.spyOn(api, 'getFolder').mockResolvedValue(stored)
  // The caller gets the first error, after the media has been discarded.
  await expect(create({ publication_path })).rejects.toEqual({ code: 'not_allowed' })
  expect(vi.mocked(api.deleteItems).mock.lastCall?.[0].meta_filenames).toEqual(['own'])
})
