/*
 * Checks which reference a publication gets for a media, and whether the media is copied first.
 * The spy on `copyFile` answers `copy`, so that name in a reference marks a media that was copied.
 */
import { expect, test, vi } from 'vitest'
import { api } from '../api.ts'
import { prepareMediaForPublication } from './publication-medias.ts'

const project = 'spaces/s/projects/p'
const publication_path = `${project}/publications/book`
const copyFile = vi.spyOn(api, 'copyFile').mockResolvedValue('copy')

test.each([
  ['link', publication_path, { meta_filename: 'photo' }, undefined],
  ['link', project, { meta_filename_in_project: 'photo' }, undefined],
  ['link', 'spaces/s/projects/other', { meta_filename_in_project: 'copy' }, project],
  ['copy', publication_path, { meta_filename: 'photo' }, undefined],
  ['copy', project, { meta_filename: 'copy' }, publication_path],
] as const)('%s of a media in %s gives %o', async (import_mode, folder, reference, copied_to) => {
  // Forgets the calls of the row before but keeps the answer; otherwise the fourth row would still
  // see the third one's copy.
  copyFile.mockClear()
  const media = { path_to_source_media_meta: `${folder}/photo`, publication_path, import_mode }
  expect(await prepareMediaForPublication(media)).toEqual(reference)
  expect(copyFile.mock.lastCall?.[0].path_to_destination_folder).toBe(copied_to)
})

test('a media that was just sent is there already, also where a screen has stayed when its project moved', async () => {
  const moved_to = 'spaces/t/projects/p'
  // Only the publication's path changes here, as the media already has the new one; both then lie
  // in the same project and nothing is copied.
  const placeNow = vi.spyOn(api, 'placeNow').mockImplementation((path) => path.replace(project, moved_to))
  const sent = { path_to_source_media_meta: `${moved_to}/photo`, publication_path }
  expect(await prepareMediaForPublication(sent)).toEqual({ meta_filename_in_project: 'photo' })
  placeNow.mockRestore()
})
