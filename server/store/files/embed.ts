import { CodedError } from '#common/errors.ts'
import { folderAbove, joinPath, parentPath, ROOT } from '#common/paths.ts'
import type { FileRecord, SourceMedia } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { placeForLong } from '../disk/long-texts.ts'
import { giveWay, sideBySide } from '../disk/slices.ts'
import { fileOfFolder } from '../paths.ts'
import { textOf } from '../records/memory.ts'
import { aSecond, getWithPictures } from './read.ts'
import { LONGEST_CONTENT } from './texts.ts'

/** The log names only so many missing media of one answer: it may ask for thousands. */
const most_told = 10

interface Media {
  record: Readonly<FileRecord>
  length: number
}

/**
 * Puts the project's media into the records of a folder that only name them, for pages that can't ask for them: those
 * of a publication's module lie two levels above it. Thumbnails that aren't there `in_time` are left out.
 */
export function embedder(in_time?: Promise<unknown>) {
  const found = new Map<string, Promise<Media>>()
  const told = new Set<unknown>()
  const moment = in_time && aSecond()
  /** For all embedded records and notices: a small one may name a large one, or what isn't there, a thousand times. */
  let left = LONGEST_CONTENT

  async function read(path_to_meta: string): Promise<Media> {
    const record = await getWithPictures({ path_to_meta }, in_time, moment)
    return { record, length: textOf(record).length }
  }

  async function find(path_to_sources: string, meta_filename: unknown) {
    // as short as it can be, since there may be hundreds of thousands
    if (left < 0) return { $status: 'missing' }
    await giveWay()
    try {
      const path_to_meta = fileOfFolder(path_to_sources, meta_filename)
      if (!found.has(path_to_meta)) found.set(path_to_meta, read(path_to_meta))
      const { record, length } = await found.get(path_to_meta)!
      left -= length
      if (left < 0) throw new CodedError('too_many_files')
      await placeForLong(LONGEST_CONTENT - left)
      return { ...record }
    } catch (error) {
      const { code } = error as { code?: string }
      if (told.size < most_told && !told.has(meta_filename)) {
        told.add(meta_filename)
        dev.error(`Missing source media while embedding: ${meta_filename} (${code ?? 'unknown_error'})`)
      }
      const notice = {
        $status: 'missing',
        $error: 'source_media_missing',
        $requested_meta_filename: meta_filename,
        $requested_meta_path: joinPath(path_to_sources, String(meta_filename)),
        $error_code: code ?? 'missing_source_media',
      }
      left -= JSON.stringify(notice).length
      return notice
    }
  }

  return async function embedSourceMedias({ meta }: { meta: Readonly<FileRecord> }): Promise<FileRecord> {
    const path_to_sources = folderAbove(parentPath(meta.$path)) ?? ROOT
    const embedded: FileRecord = { ...meta }
    if (Array.isArray(meta.source_medias))
      embedded.source_medias = await sideBySide(meta.source_medias, async (source: SourceMedia) =>
        source?.meta_filename_in_project
          ? { ...source, _media: await find(path_to_sources, source.meta_filename_in_project) }
          : source,
      )
    if (meta.map_base_media_filename)
      embedded._map_base_media = await find(path_to_sources, meta.map_base_media_filename)
    return embedded
  }
}
