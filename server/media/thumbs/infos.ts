/*
 * Gathers the facts about a media from several readers that run side by side, and merges them into
 * one record that is stored as text in the thumbnail tree. getInfosForFile looks for that record
 * first; without a fitting one it starts readAndKeep through makeOnce, so that simultaneous
 * callers share one reading. Small media are answered with their digest, long ones without it
 * while that reading goes on in the background. A part that fails is left out and does not fail
 * the others.
 */
import { createHash } from 'node:crypto'
import { readFileSync, statSync } from 'node:fs'
import { open, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { FileInfos } from '#common/records.ts'
import { isEnding } from '../../exit-handler.ts'
import { inBackground } from '../../log/background.ts'
import { dev } from '../../log/dev-log.ts'
import { limited } from '../../store/disk/queues.ts'
import { giveWay } from '../../store/disk/slices.ts'
import type { Media } from '../../store/media-maker.ts'
import { parseMeta, toToml } from '../../store/meta-file.ts'
import { getPathToMedia } from '../../store/paths.ts'
import { demandWanted, isWanted, writeAside } from '../aside.ts'
import { getImageMetadata } from '../images.ts'
import { lacksProgram } from '../run-process.ts'
import { fullPathTo, makeOnce } from './thumb-files.ts'
import { getVideoMetaData, ratioOf } from '../videos.ts'

/** Bytes. Whoever first looked at a year's films would wait until the disk has read them all. */
const long = 50_000_000
const readingLong = limited(1)

/**
 * Size, length and digest of a media, read once and then kept beside its thumbnails for as long as it has that size: texts
 * grow. A film's digest comes later.
 */
export async function getInfosForFile(media: Media): Promise<FileInfos> {
  const cache = join(fullPathTo(media.path_to_folder), `${media.media_filename}.infos.txt`)
  const kept = readKept(cache)
  const size = sizeOf(pathTo(media))
  // A media that is gone has no size to compare, so its last record still answers.
  if (kept && (size === undefined || size === kept.size)) return kept

  const whole = makeOnce(cache, () => readAndKeep(media, cache))
  // The shared reading hands the same object to all who wait, so each gets a copy. A missing size
  // counts as 0, thus as short.
  if (!isLong(size)) return { ...(await whole) }
  inBackground(`the digest of ${media.media_filename}`, whole)
  return readInfos(media)
}

const pathTo = (media: Media) => getPathToMedia(media.path_to_folder, media.media_filename)
const sizeOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.size
const isLong = (size = 0) => size >= long

async function readAndKeep(media: Media, cache: string): Promise<FileInfos> {
  // Only a missing program keeps the record from being stored, since the next call may find it
  // installed. Other failures are stored with their part absent.
  let is_whole = true
  const infos = await readInfos(media, digest, (error) => {
    if (lacksProgram(error)) is_whole = false
  })
  // An interrupted reading may lack parts, and once kept it would answer until the size changes.
  if (isEnding() || !isWanted() || !is_whole) return infos
  await writeAside(cache, (aside) => writeFile(aside, toToml({ ...infos }))).catch((error) =>
    dev.error(`The information about ${media.media_filename} was not kept:`, error),
  )
  return infos
}

function readKept(cache: string): FileInfos | undefined {
  try {
    const text = readFileSync(cache, 'utf8')
    // An empty record counts as none, just like one that can't be read.
    return text ? parseMeta(text) : undefined
  } catch {
    return undefined
  }
}

/** What the transcoder's probe tells of a film or a sound, which is there long before the digest of a large one. */
export async function getStreams(media: Media): Promise<FileInfos> {
  const folder = fullPathTo(media.path_to_folder)
  const kept = readKept(join(folder, `${media.media_filename}.infos.txt`))
  const path = pathTo(media)
  // A long film is read twice at once, with and without digest; under this key both share one
  // probe.
  return kept ?? makeOnce(join(folder, `${media.media_filename}.streams`), () => getVideoMetaData({ path }))
}

/** What can't be read is left out. */
async function readInfos(
  media: Media,
  readMore = async (_path: string): Promise<FileInfos> => ({}),
  onFailure = (_error: unknown) => {},
): Promise<FileInfos> {
  const { media_type, media_filename } = media
  const path = pathTo(media)
  const known = (part: Promise<FileInfos>) =>
    part.catch((error) => {
      dev.error(`Unreadable information in ${media_filename}:`, error)
      onFailure(error)
      return {}
    })

  const parts = await Promise.all([
    media_type === 'image' && known(imageInfos(path)),
    (media_type === 'video' || media_type === 'audio') && known(getStreams(media)),
    known(fileInfos(path)),
    known(readMore(path)),
  ])
  return Object.assign({}, ...parts)
}

async function imageInfos(full_media_path: string): Promise<FileInfos> {
  const { autoOrient, gps } = await getImageMetadata({ full_media_path })
  const { width, height } = autoOrient
  // Measured as shown, after rotation: 400 by 300 pixels with orientation 5 give width 300, height
  // 400 and ratio 1.333. A zero or absent side adds none of the three.
  return { ...(width && height && { width, height, ratio: ratioOf(width, height) }), ...(gps && { gps }) }
}

async function fileInfos(path: string): Promise<FileInfos> {
  const { size, mtimeMs } = await stat(path)
  return { size, mtimems: Math.floor(mtimeMs) }
}

async function digest(full_media_path: string): Promise<FileInfos> {
  const read = () => md5FromFile({ full_media_path })
  return { hash: await (isLong(sizeOf(full_media_path)) ? readingLong(read) : read()) }
}

export async function md5FromFile({ full_media_path }: { full_media_path: string }): Promise<string> {
  const hash = createHash('md5')
  const file = await open(full_media_path)
  try {
    // One piece of memory for all: a film of 300 MB takes half the time.
    const piece = Buffer.allocUnsafe(1_048_576)
    for (let read = await file.read(piece); read.bytesRead; read = await file.read(piece)) {
      await giveWay()
      demandWanted()
      // Each read overwrites the piece, so it is hashed before the next one. The last is rarely
      // full: 2,500,000 bytes come as twice 1,048,576 and then 402,848, and what lies behind those
      // is left over from before.
      hash.update(piece.subarray(0, read.bytesRead))
    }
  } finally {
    await file.close()
  }
  return hash.digest('hex')
}
