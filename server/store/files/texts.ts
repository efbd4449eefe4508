import { statSync } from 'node:fs'
import { parentPath } from '#common/paths.ts'
import type { FileRecord, SourceMedia } from '#common/records.ts'
import { longest_body } from '#common/shared-texts.ts'
import { placeForLong } from '../disk/long-texts.ts'
import { giveWay, readSmallText } from '../disk/slices.ts'
import { getPathToMedia } from '../paths.ts'
import { hasReadableContent } from '../records/media-types.ts'

/** The texts of one answer together. Those beyond it are there to be fetched one by one, as they are shown. */
export const LONGEST_CONTENT = 16_000_000

/**
 * Longer ones, which nobody can edit, don't come to pages with their record: nobody else is answered while they are written
 * out. All that people write in a book comes with it.
 */
export const LONGEST_SHOWN = longest_body

/** Longer ones are no part of kept records nor of previews, and read for each answer that has room for them. */
const LONGEST_KEPT = 20_000

const sizeOf = ({ $path, $media_filename }: FileRecord) =>
  statSync(getPathToMedia(parentPath($path), $media_filename), { throwIfNoEntry: false })?.size

const readText = ({ $path, $media_filename }: FileRecord) =>
  readSmallText(getPathToMedia(parentPath($path), $media_filename))

/** The text of a file as it is kept with its record, when it is short. */
export async function readShortText(file: FileRecord): Promise<string | undefined> {
  if (!hasReadableContent(file.$media_filename!)) return undefined
  return (sizeOf(file) ?? 0) > LONGEST_KEPT ? undefined : readText(file)
}

/** Gives the records of one answer their texts, the shortest first, as long as there is room. */
export async function addTexts(files: FileRecord[], longest = LONGEST_CONTENT): Promise<FileRecord[]> {
  const texts = files
    .flatMap(withMedias)
    .filter(({ $media_filename }) => $media_filename && hasReadableContent($media_filename))
    .map((file) => ({ file, size: file.$content?.length ?? sizeOf(file) ?? 0 }))
    .sort((one, other) => one.size - other.size)
  let left = LONGEST_CONTENT
  let read = 0
  for (const { file, size } of texts) {
    left -= size
    if (left < 0 || size > longest) delete file.$content
    else if (file.$content === undefined) {
      read += size
      await placeForLong(read)
      await giveWay()
      file.$content = await readText(file).catch(() => undefined) // it may just have been removed
    }
  }
  return files
}

export const addText = async (file: FileRecord, longest?: number) => (await addTexts([file], longest))[0]!

/** A record and those that are embedded in it. */
function withMedias(file: FileRecord): FileRecord[] {
  const sources: SourceMedia[] = Array.isArray(file.source_medias) ? file.source_medias : []
  const embedded = [...sources.map((source) => source?._media), file._map_base_media]
  return [file, ...embedded.filter((media): media is FileRecord => Boolean(media?.$media_filename))]
}
