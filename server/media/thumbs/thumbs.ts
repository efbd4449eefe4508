/*
 * Makes the missing thumbnails of media and folder covers and returns their file names by
 * resolution. A picture is scaled directly; a film, sound, model, document or link first gets a
 * screenshot, which then goes through `thumbsOf` as a picture would. The state lies on the disk
 * alone: existing files are used again, and a fresh `.no_preview` marker beside them stops further
 * attempts. So a failure that says nothing about the medium must leave no marker.
 */
import { existsSync, statSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { codeOf, full_disk } from '#common/errors.ts'
import type { ContentPath, Cover, MediaType, Thumbs, ThumbsBySize } from '#common/records.ts'
import { isEnding } from '../../exit-handler.ts'
import { dev } from '../../log/dev-log.ts'
import { COVER_FILENAME } from '../../store/folders/read.ts'
import type { Media } from '../../store/media-maker.ts'
import { getPathToMedia, getPathToUserContent } from '../../store/paths.ts'
import { parseAndCheckSchema, schemaItemOf } from '../../store/schema.ts'
import { isWanted, writeAside } from '../aside.ts'
import { makeImagesFromPath } from '../images.ts'
import { lacksProgram } from '../run-process.ts'
import { getStreams } from './infos.ts'
import { makeLinkScreenshot } from './links.ts'
import { captureMediaScreenshot, makePdfScreenshot } from './documents.ts'
import { fullPathTo, makeOnce, removeFileThumbs, timeOf } from './thumb-files.ts'
import { makeVideoScreenshot, makeWaveform } from '../videos.ts'

interface Kind {
  /** The key of its thumbnails in `$thumbs`. */
  suffix: string
  ext: 'jpeg' | 'png'
  /** `pixels` is the longer side of its largest thumbnail. */
  make(full_path: string, screenshot: string, media: Media, pixels: number): Promise<void>
}

const frame = (suffix: string, part: number): Kind => ({
  suffix,
  ext: 'jpeg',
  make: async (film, screenshot, media) =>
    makeVideoScreenshot(film, screenshot, await getStreams(media), part),
})
const model: Kind = { suffix: '0', ext: 'png', make: captureMediaScreenshot }

/** The still pictures that stand for media which are no pictures themselves. */
const kinds: Partial<Record<MediaType, Kind[]>> = {
  video: [frame('0', 0), frame('50pc', 0.5)],
  audio: [{ suffix: 'waveform', ext: 'png', make: makeWaveform }],
  stl: [model],
  obj: [model],
  pdf: [
    {
      suffix: 'page-1',
      ext: 'png',
      make: (document, screenshot, _media, pixels) => makePdfScreenshot(document, screenshot, pixels),
    },
  ],
  url: [{ suffix: 'ogimage', ext: 'jpeg', make: makeLinkScreenshot }],
}

/** The media's `$thumbs`, made where they are missing; false when its type or its folder's type has none. */
export async function makeThumbForMedia(media: Media): Promise<Thumbs | 'no_preview' | false> {
  const { media_type, media_filename, path_to_folder, not_before } = media
  const resolutions = parseAndCheckSchema({ relative_path: path_to_folder })?.$files?.thumbs?.resolutions
  if (!resolutions || !media_type) return false

  const source = getPathToMedia(path_to_folder, media_filename)
  if (!existsSync(source)) throw new Error('Media does not exist')
  const folder = fullPathTo(path_to_folder)

  try {
    if (media_type === 'image') {
      // Awaited here, so that a failure also reaches the outer `catch`. A fresh marker tells a
      // picture that can't be opened from other trouble, which is thrown on.
      return await thumbsOf({ source, name: media_filename, folder, resolutions, not_before }).catch(
        (error) => {
          if (isMarked(join(folder, `${media_filename}.no_preview`))) return 'no_preview'
          throw error
        },
      )
    }
    if (!kinds[media_type]) return false
    // Each kind yields a list with one pair, or an empty one if it can't be shown, which `flat`
    // drops. If no kind can be shown, the result is `{}` and not 'no_preview'.
    const made = await Promise.all(
      kinds[media_type].map(async (kind) => {
        const name = `${media_filename}.${kind.suffix}.${kind.ext}`
        const screenshot = join(folder, name)
        const make = () => kind.make(source, screenshot, media, Math.max(...resolutions))
        if (!(await hasScreenshot(screenshot, make))) return []
        // Its marker has the same path as that of the screenshot. If scaling leaves one, this call
        // throws, and calls within the next hour skip the kind in `hasScreenshot`.
        return [[kind.suffix, await thumbsOf({ source: screenshot, name, folder, resolutions })]]
      }),
    )
    return Object.fromEntries(made.flat())
  } catch (error) {
    dev.error(`No thumbnails for ${media_filename}:`, error)
    throw error
  }
}

const HOUR = 3_600_000

/**
 * What can't be shown leaves a marker, so that nobody tries at every read. An hour later a busy machine has time, and a
 * page of the web may be back.
 */
function isMarked(marker: string): boolean {
  // A missing file gives undefined instead of an exception. A marker of 59 minutes counts, one of
  // exactly an hour no longer does.
  const stats = statSync(marker, { throwIfNoEntry: false })
  return stats !== undefined && Date.now() - stats.mtimeMs < HOUR
}

/** Makes a screenshot that is missing. */
async function hasScreenshot(screenshot: string, make: () => Promise<void>): Promise<boolean> {
  const marker = `${screenshot}.no_preview`
  // Comes before the look at the file, since `thumbsOf` may have left a marker for a screenshot
  // that does exist.
  if (isMarked(marker)) return false
  if (timeOf(screenshot) !== undefined) return true
  await makeOnce(screenshot, async () => {
    try {
      await make()
      // A maker may end without an error and without a file; that leaves a marker too.
      if (timeOf(screenshot) === undefined) throw new Error('There was nothing to show')
    } catch (error) {
      await leaveMarker(marker, error)
    }
  })
  return !isMarked(marker)
}

async function leaveMarker(marker: string, error: unknown) {
  // These failures lie with the server or the request: it is ending, nobody wants the result, a
  // program is missing or the disk is full. A marker would hide the preview for an hour although
  // the next try may succeed.
  if (isEnding() || !isWanted() || lacksProgram(error) || full_disk.includes(codeOf(error))) throw error
  dev.error(`No preview, hence ${marker}:`, error)
  await writeAside(marker, (aside) => writeFile(aside, ''))
}

interface ImageThumbs {
  source: string
  /** What the thumbnails are named after. */
  name: string
  folder: string
  resolutions: number[]
  not_before?: Promise<unknown>
}

async function thumbsOf({
  source,
  name,
  folder,
  resolutions,
  not_before,
}: ImageThumbs): Promise<ThumbsBySize> {
  // `logo.SVG` gives PNG, which can hold transparency, and `photo.webp` gives JPEG.
  const format = /\.(png|svg)$/i.test(name) ? 'png' : 'jpeg'
  const sizes = resolutions.map((resolution) => {
    const filename = `${name}.${resolution}.${format}`
    const new_path = join(folder, filename)
    return { resolution, filename, new_path, time: timeOf(new_path) }
  })
  const missing = sizes.filter(({ time }) => time === undefined)
  const marker = join(folder, `${name}.no_preview`)
  // Only matters while a size is missing: thumbnails that all exist are returned despite a marker.
  if (missing.length > 0 && isMarked(marker)) throw new Error('It could not be opened a while ago')
  if (missing.length > 0)
    await makeOnce(join(folder, `${name}.sizes`), async () => {
      // Waited for only when there is something to make, and outside the `try`, so that its
      // failure leaves no marker.
      await not_before
      try {
        await makeImagesFromPath({ full_path: source, sizes: missing, format })
      } catch (error) {
        // any other code is one of the disk
        if (['image_too_large', 'unknown_error'].includes(codeOf(error))) await leaveMarker(marker, error)
        throw error
      }
    })
  // Sizes that existed keep the time read above, new ones are read now. `photo.jpg` at 400 becomes
  // `photo.jpg.400.jpeg?v=` and that time.
  return Object.fromEntries(
    sizes.map(({ resolution, filename, new_path, time }) => [
      resolution,
      filename + version(time ?? timeOf(new_path)),
    ]),
  )
}

/** Makes the address change with the file, so that no browser shows an older picture of the same name. */
const version = (time: number | undefined) => (time === undefined ? '' : `?v=${time}`)

/**
 * Without `$cover` thumbnails in the schema `resolutions` is empty, so nothing is made and only
 * `original` is returned.
 */
export async function makeFolderCover({ path_to_folder }: { path_to_folder: ContentPath }): Promise<Cover> {
  const { resolutions = [] } = schemaItemOf(path_to_folder).$cover?.thumbs ?? {}
  const source = getPathToUserContent(path_to_folder, COVER_FILENAME)
  const thumbs = await thumbsOf({
    source,
    name: COVER_FILENAME,
    folder: fullPathTo(path_to_folder),
    resolutions,
  })
  return { ...thumbs, original: COVER_FILENAME + version(timeOf(source)) }
}

export async function removeFolderCover({ path_to_folder }: { path_to_folder: ContentPath }) {
  await removeFileThumbs({ path_to_folder, media_filename: COVER_FILENAME })
}
