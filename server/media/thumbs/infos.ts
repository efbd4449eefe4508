import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { open, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { FileInfos } from '#common/records.ts'
import { isEnding } from '../../exit-handler.ts'
import { inBackground } from '../../log/background.ts'
import { dev } from '../../log/dev-log.ts'
import { limited } from '../../store/disk/queues.ts'
import type { Media } from '../../store/media-maker.ts'
import { parseMeta, toToml } from '../../store/meta-file.ts'
import { getPathToMedia } from '../../store/paths.ts'
import { demandWanted, isWanted, writeAside } from '../aside.ts'
import { placeIn } from '../formats/gps.ts'
import { getImageMetadata } from '../images.ts'
import { lacksProgram } from '../run-process.ts'
import { infosFirst } from './infos-first.ts'
import { fullPathTo, makeOnce } from './thumb-files.ts'
import { getVideoMetaData, ratioOf } from '../videos.ts'

/** Bytes. Whoever first looked at a year's films would wait until the disk has read them all. */
const long = 50_000_000
const readingLong = limited(1)

/** Size, length and digest of a media, read once and then kept beside its thumbnails. A film's digest comes later. */
export async function getInfosForFile(media: Media): Promise<FileInfos> {
  const folder = fullPathTo(media.path_to_folder)
  const cache = join(folder, `${media.media_filename}.infos.txt`)
  const kept = readKept(cache)
  if (kept) return kept

  const read = async () => {
    const found = await makeOnce(cache.replace(/\.txt$/, ''), () => readInfos(media))
    const addDigest = () => addDigestAndKeep(media, found, cache)
    if ((found.infos.size ?? 0) < long) return makeOnce(cache, addDigest)
    // known as under way while it waits: another film may take the name of one that is removed meanwhile
    const digested = makeOnce(cache, () => readingLong(addDigest))
    inBackground(`the digest of ${media.media_filename}`, digested)
    return found.infos
  }
  // No thumbnail waits for the digest of a film.
  const infos = await (media.media_type === 'image' ? infosFirst(folder, read) : read())
  return { ...infos }
}

interface Found {
  infos: FileInfos
  /** Whether another try would find no more. */
  is_whole: boolean
}

async function addDigestAndKeep(media: Media, { infos, is_whole }: Found, cache: string): Promise<FileInfos> {
  const path = getPathToMedia(media.path_to_folder, media.media_filename)
  const whole = { ...infos, ...(await known(media, digest(path))) }
  if (isEnding() || !isWanted() || !is_whole) return whole
  await writeAside(cache, (aside) => writeFile(aside, toToml(whole))).catch((error) =>
    dev.error(`The information about ${media.media_filename} was not kept:`, error),
  )
  return whole
}

function readKept(cache: string): FileInfos | undefined {
  try {
    const text = readFileSync(cache, 'utf8')
    return text ? parseMeta(text) : undefined
  } catch {
    return undefined
  }
}

/** What the transcoder's probe tells of a film or a sound, which is there long before the digest of a large one. */
export async function getStreams(media: Media): Promise<FileInfos> {
  const folder = fullPathTo(media.path_to_folder)
  const kept = readKept(join(folder, `${media.media_filename}.infos.txt`))
  const path = getPathToMedia(media.path_to_folder, media.media_filename)
  return kept ?? makeOnce(join(folder, `${media.media_filename}.streams`), () => getVideoMetaData({ path }))
}

async function readInfos(media: Media): Promise<Found> {
  const { media_type, media_filename, path_to_folder } = media
  const path = getPathToMedia(path_to_folder, media_filename)
  let is_whole = true
  const noteFailure = (error: unknown) => {
    if (lacksProgram(error)) is_whole = false
  }
  const parts = await Promise.all([
    media_type === 'image' && known(media, imageInfos(path), noteFailure),
    (media_type === 'video' || media_type === 'audio') && known(media, getStreams(media), noteFailure),
    known(media, fileInfos(path)),
  ])
  return { infos: Object.assign({}, ...parts), is_whole }
}

/** What can't be read is left out. */
const known = (
  { media_filename }: Media,
  part: Promise<FileInfos>,
  onFailure = (_error: unknown) => {},
): Promise<FileInfos> =>
  part.catch((error) => {
    dev.error(`Unreadable information in ${media_filename}:`, error)
    onFailure(error)
    return {}
  })

async function imageInfos(full_media_path: string): Promise<FileInfos> {
  const { autoOrient, exif } = await getImageMetadata({ full_media_path })
  const { width, height } = autoOrient
  const gps = placeIn(exif)
  return { ...(width && height && { width, height, ratio: ratioOf(width, height) }), ...(gps && { gps }) }
}

async function fileInfos(path: string): Promise<FileInfos> {
  const { size, mtimeMs } = await stat(path)
  return { size, mtimems: Math.floor(mtimeMs) }
}

async function digest(full_media_path: string): Promise<FileInfos> {
  return { hash: await md5FromFile({ full_media_path }) }
}

export async function md5FromFile({ full_media_path }: { full_media_path: string }): Promise<string> {
  const hash = createHash('md5')
  const file = await open(full_media_path)
  try {
    // One piece of memory for all: a film of 300 MB takes half the time.
    const piece = Buffer.allocUnsafe(1_048_576)
    for (let read = await file.read(piece); read.bytesRead; read = await file.read(piece)) {
      demandWanted()
      hash.update(piece.subarray(0, read.bytesRead))
    }
  } finally {
    await file.close()
  }
  return hash.digest('hex')
}
