/*
 * Checks the addresses built for thumbnails and media files, the lookup of the media that a module
 * refers to, and the decoding of data addresses. The cases steer the code through two shared
 * objects: the standalone flag in `app_infos`, which switches to addresses beside an exported
 * page, and `api.store`, which they fill by hand. The flag is put back before each test, while
 * folders put in the store stay there.
 */
import { beforeEach, expect, it } from 'vitest'
import type { FileRecord, SourceMedia } from '#common/records.ts'
import { api } from '../api.ts'
import { app_infos } from '../page/app-infos.ts'
import { dataURLtoBlob, getFirstThumbURLForMedia, makeMediaFilePath, makeMediaFileURL } from './media-urls.ts'
import { getGridEmbeddedSourceMedias, getSourceMedia } from './source-medias.ts'

const project = 'spaces/s/projects/p'
const publication = `${project}/publications/x`

beforeEach(() => {
  app_infos.page_is_standalone_html = false
})

it('finds the thumbnail of each type of media, and none where the server made none', () => {
  const thumb = (file: Partial<FileRecord>, resolution = 220) =>
    getFirstThumbURLForMedia({ file: { $path: `${project}/a.meta.txt`, ...file }, resolution })
  // For a video `50pc` is tried before `0`, whatever the order of the keys here.
  const video = { $type: 'video', $thumbs: { 0: { 220: '0.png' }, '50pc': { 220: 'half.png?v=1' } } } as const
  expect(thumb({ $type: 'image', $thumbs: { 220: 'a.png' } })).toBe(`./thumbs/${project}/a.png`)
  expect(thumb(video)).toBe(`./thumbs/${project}/half.png?v=1`)
  expect(thumb({ ...video, $thumbs: { 0: { 220: '0.png' } } })).toBe(`./thumbs/${project}/0.png`)
  // The picture is chosen before the size: `50pc` exists but has no 300, and there is no falling
  // back to another size.
  expect(thumb(video, 300)).toBe(false)
  expect(thumb({ $type: 'image', $thumbs: 'no_preview' })).toBe(false)
  expect(thumb({ $type: 'image', $thumbs: { 220: 'a.png' }, $path: 'a.meta.txt' })).toBe('./thumbs/a.png')
  app_infos.page_is_standalone_html = true
  expect(thumb(video)).toBe('./thumbs/half.png?v=1')
})

it('addresses media files in the live page and beside an exported one', () => {
  const file = { $path: `${project}/a.jpg.meta.txt`, $media_filename: 'a.jpg', $date_created: new Date(7) }
  expect(makeMediaFilePath(file)).toBe(`/${project}/a.jpg`)
  expect(makeMediaFilePath({ ...file, with_timestamp: true })).toBe(`/${project}/a.jpg?v=7`)
  // At the root there is no folder to put in front, and the path must still begin with a single
  // slash.
  expect(makeMediaFilePath({ ...file, $path: 'a.jpg.meta.txt' })).toBe('/a.jpg')
  expect(makeMediaFileURL(file)).toBe(`${location.origin}/${project}/a.jpg`)
  app_infos.page_is_standalone_html = true
  expect(makeMediaFileURL(file)).toBe('./medias/a.jpg')
})

it('resolves what modules point at', () => {
  const own = { $path: `${publication}/m.meta.txt` }
  const shared = { $path: `${project}/m.meta.txt` }
  const embedded = { $path: 'x', $status: 'missing' }
  api.store[publication] = { $path: publication, $files: [own] }
  api.store[project] = { $path: project, $files: [shared] }
  const found = (source_media: SourceMedia) => getSourceMedia({ source_media, folder_path: publication })
  // Both folders hold an `m.meta.txt`, so this shows that the publication's own file is tried
  // before the project's.
  expect(found({ meta_filename: 'm.meta.txt', meta_filename_in_project: 'm.meta.txt' })).toEqual(own)
  expect(found({ meta_filename_in_project: 'm.meta.txt' })).toEqual(shared)
  expect(found({ path: `${project}/m.meta.txt` })).toEqual(shared)
  expect(found({ meta_filename: 'm.meta.txt', _media: embedded })).toBe(embedded)
  expect(found({ meta_filename: 'gone.meta.txt' })).toBeUndefined()
  expect(found({})).toBeUndefined()
  // The lookups above have already built the map of this folder's files, so finding the new one
  // proves that a push makes the map anew.
  api.store[publication].$files!.push({ $path: `${publication}/gone.meta.txt` })
  expect(found({ meta_filename: 'gone.meta.txt' })).toBeDefined()

  // The same area twice gives one entry under the key `project:m`, without its `_media`.
  const area = { source_medias: [{ meta_filename_in_project: 'm', _media: embedded }] }
  expect(getGridEmbeddedSourceMedias({ grid_areas: [area, {}, area] })).toEqual([
    { meta_filename_in_project: 'm' },
  ])
})

it('turns a data address into a file', async () => {
  const file = dataURLtoBlob(`data:text/plain;base64,${btoa('hello')}`)!
  expect([file.type, await file.text()]).toEqual(['text/plain', 'hello'])
})
