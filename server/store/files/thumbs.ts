/*
 * Throws away a file's thumbnails and its kept record, then has new ones made from the stored
 * fields and hands them straight to the caller.
 */
import { CodedError } from '#common/errors.ts'
import { lastSegment, parentPath } from '#common/paths.ts'
import type { ContentPath, FileRecord } from '#common/records.ts'
import { mediaMaker } from '../media-maker.ts'
import { forgetFile } from '../records/forget.ts'
import { readFileMeta } from './read.ts'

/** Makes the thumbnails of a file anew. */
export async function regenerateThumbs({
  path_to_meta,
}: {
  path_to_meta: ContentPath
}): Promise<Pick<FileRecord, '$thumbs'>> {
  const { $media_filename: media_filename, $type: media_type } = await readFileMeta(path_to_meta)
  const path_to_folder = parentPath(path_to_meta)
  if (media_filename) await mediaMaker.removeFileThumbs({ path_to_folder, media_filename })
  forgetFile(path_to_meta)
  // Without a type nothing can be made, which counts as an empty result, not as a failure.
  if (!media_type) return { $thumbs: {} }

  const made =
    media_filename && (await mediaMaker.makeThumbForMedia({ media_type, media_filename, path_to_folder }))
  // A record with a type but no media name ends here too, as `made` is then undefined.
  if (!made || made === 'no_preview' || Object.keys(made).length === 0)
    throw new CodedError('failed_to_regenerate_thumbs', 'No thumbnails were generated', {
      path_to_meta,
      meta_filename: lastSegment(path_to_meta),
      media_type,
    })
  return { $thumbs: made }
}
