import { lastSegment, parentPath } from '#common/paths.ts'
import type { ContentPath, SourceMedia } from '#common/records.ts'
import { api } from '../api.ts'
import { root } from '../root.ts'
import { tellFailure } from '../telling/tell-failure.ts'

/**
 * The reference by which a publication shows a media. A media from elsewhere is copied first: into the project that
 * holds the publication, or into the publication itself.
 */
export async function prepareMediaForPublication({
  path_to_source_media_meta,
  publication_path,
  import_mode = 'link',
}: {
  path_to_source_media_meta: ContentPath
  publication_path: ContentPath
  import_mode?: 'link' | 'copy'
}): Promise<SourceMedia> {
  // what was just sent is named by its new place, also where a screen has stayed at the former one
  const media_folder = api.placeNow(parentPath(path_to_source_media_meta))
  const publication = api.placeNow(publication_path)
  if (media_folder === publication) return { meta_filename: lastSegment(path_to_source_media_meta) }

  const home = import_mode === 'copy' ? publication : parentPath(parentPath(publication))
  const name =
    media_folder === home
      ? lastSegment(path_to_source_media_meta)
      : await copyInto(home, path_to_source_media_meta)
  return import_mode === 'copy' ? { meta_filename: name } : { meta_filename_in_project: name }
}

/** The same for what people picked, as they chose to include it. Gives nothing when a media failed, which they know. */
export async function includeMedias(
  medias: readonly { $path: ContentPath }[],
  publication_path: ContentPath,
): Promise<SourceMedia[] | undefined> {
  const source_medias: SourceMedia[] = []
  const import_mode = root.publication_include_mode
  try {
    for (const { $path: path_to_source_media_meta } of medias)
      source_medias.push(
        await prepareMediaForPublication({ path_to_source_media_meta, publication_path, import_mode }),
      )
    return source_medias
  } catch {
    return undefined
  }
}

async function copyInto(path_to_destination_folder: ContentPath, path: ContentPath) {
  try {
    return await api.copyFile({ path, path_to_destination_folder })
  } catch (error) {
    tellFailure(error, 'media_couldnt_be_sent')
    throw error
  }
}
