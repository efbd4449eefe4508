import { folderAbove, joinPath, parentPath, ROOT } from '#common/paths.ts'
import type { FileRecord, SourceMedia } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { fileOfFolder } from '../paths.ts'
import { getWithPictures } from './read.ts'

/**
 * Puts the project's media into the records that only name them, for pages that can't ask for them: those of a
 * publication's module lie two levels above it.
 */
export async function embedSourceMedias({ meta }: { meta: FileRecord }): Promise<FileRecord> {
  const path_to_sources = folderAbove(parentPath(meta.$path)) ?? ROOT

  const find = async (meta_filename: unknown) => {
    try {
      return await getWithPictures({ path_to_meta: fileOfFolder(path_to_sources, meta_filename) })
    } catch (error) {
      const { code } = error as { code?: string }
      dev.error(`Missing source media while embedding: ${meta_filename} (${code ?? 'unknown_error'})`)
      return {
        $status: 'missing',
        $error: 'source_media_missing',
        $requested_meta_filename: meta_filename,
        $requested_meta_path: joinPath(path_to_sources, String(meta_filename)),
        $error_code: code ?? 'missing_source_media',
      }
    }
  }

  const embedded: FileRecord = { ...meta }
  if (Array.isArray(meta.source_medias))
    embedded.source_medias = await Promise.all(
      meta.source_medias.map(async (source: SourceMedia) =>
        source?.meta_filename_in_project
          ? { ...source, _media: await find(source.meta_filename_in_project) }
          : source,
      ),
    )
  if (meta.map_base_media_filename) embedded._map_base_media = await find(meta.map_base_media_filename)
  return embedded
}
