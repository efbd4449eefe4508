/*
 * Chooses a converter by the ending of the source's name and lets it write a lighter copy into the
 * work folder of the job. Each converter gets the same wishes and a destination without an ending,
 * and answers with the path it really wrote, which becomes the result of the recipe. RAW files
 * take one step more than other pictures: their embedded photo is taken out first and then saved
 * like any image. The lists of endings also serve the exported check for pictures.
 */
import { extname, join } from 'node:path'
import { ffmpegTracker, mediaInput } from '../../media/ffmpeg-tracker.ts'
import { saveImage } from '../../media/images.ts'
import { extractPhoto } from '../../media/formats/raw.ts'
import {
  convertVideoToStandardFormat,
  examineFilm,
  expectFilm,
  MP4,
  type Conversion,
} from '../../media/videos.ts'
import { either, media, number, optional, word, type Reader } from '../instructions.ts'
import { recipe } from '../recipe.ts'

type Converter = (wishes: Conversion) => Promise<string>

/**
 * The rest called size holds all the other wishes too, among them the progress report. If no photo
 * can be taken out, the error passes on and nothing is saved.
 */
const convertCameraRAW: Converter = async ({ source, destination, ...size }) => {
  const photo = `${destination}-photo.jpg`
  await extractPhoto(source, photo)
  return saveImage({ source: photo, destination, ...size })
}

const convertVideo: Converter = async (wishes) => {
  // Without its picture a film is only a sound, and the ending has to say so before the conversion
  // starts.
  const destination = `${wishes.destination}.${wishes.video_bitrate === 'no_video' ? 'm4a' : 'mp4'}`
  await convertVideoToStandardFormat({ ...wishes, destination })
  return destination
}

/**
 * A bitrate of 0 arrives here as undefined, so it also becomes 192.
 */
const convertAudio: Converter = async ({ source, audio_bitrate = 192, trim_start, trim_end, ...wishes }) => {
  if (audio_bitrate === 'no_audio') throw new Error('A sound without its sound is nothing')
  const destination = `${wishes.destination}.m4a`
  // One end alone is ignored and the whole sound is converted. A start of 0 counts as given,
  // because the comparison is with undefined.
  const is_cut = trim_start !== undefined && trim_end !== undefined
  const input = mediaInput(source, [
    ...['-fflags', '+genpts'],
    ...(is_cut ? ['-ss', `${trim_start}`, '-to', `${trim_end}`] : []),
  ])
  const sound = [
    '-map',
    '0:a:0',
    '-c:a',
    'aac',
    '-b:a',
    `${audio_bitrate}k`,
    '-af',
    'aresample=async=1:first_pts=0',
  ]
  const container = ['-avoid_negative_ts', 'make_zero', ...MP4]
  const film = await examineFilm(source)
  // A sound of 3 seconds cut from 1 to 10 gives min(10, 3) - 1 = 2, so progress is measured
  // against what really comes out.
  const length = is_cut ? Math.min(trim_end, film.length) - trim_start : film.length
  expectFilm(length)
  await ffmpegTracker.createTrackedFfmpeg({
    args: [...input, ...sound, ...container, destination],
    length,
    reportProgress: wishes.reportProgress,
  })
  return destination
}

/**
 * Endings are compared in lower case and with their dot. No ending stands in two lists, so the
 * order of the converters does not matter.
 */
const cameras = ['.cr3', '.cr2', '.raf', '.dng', '.rwl', '.nef', '.rw2', '.x3f', '.arw']
const images = ['.heic', '.tif', '.tiff', '.webp', '.jpeg', '.jpg', '.png']
const videos = ['.flv', '.mov', '.avi', '.webm', '.mp4', '.mkv', '.wmv', '.qt']
const sounds = [
  '.amr',
  '.wma',
  '.aif',
  '.flac',
  '.ac3',
  '.opus',
  '.weba',
  '.m4r',
  '.m4a',
  '.alac',
  '.wav',
  '.ogg',
  '.mp3',
  '.aac',
]

export const isPicture = (path: unknown) =>
  [...images, ...cameras].includes(extname(String(path)).toLowerCase())

const converters: [string[], Converter][] = [
  [images, saveImage],
  [cameras, convertCameraRAW],
  [videos, convertVideo],
  [sounds, convertAudio],
]

const side = optional(number({ max: 30_000 }))
/** Zero asks for the usual. */
const bitrate: Reader<number | undefined> = (given) => number({ max: 1_000_000 })(given) || undefined

/** Makes a copy of a media that is light and that every browser shows. */
export const optimizeMedia = recipe(
  {
    base_media_path: media,
    image_width: side,
    image_height: side,
    video_bitrate: optional(either(word('no_video'), bitrate)),
    audio_bitrate: optional(either(word('no_audio'), bitrate)),
    trim_start: optional(number()),
    trim_end: optional(number()),
  },
  async ({ work_folder, report, reportBetween }, { base_media_path: source, ...wishes }) => {
    report(5)
    const extension = extname(source).toLowerCase()
    // An unknown ending finds no pair, and the empty list then leaves the converter undefined.
    const [, convert] = converters.find(([extensions]) => extensions.includes(extension)) ?? []
    if (!convert) throw new Error('no_handler')
    report(10)
    const destination = join(work_folder, 'optimized')
    const result = await convert({ ...wishes, source, destination, reportProgress: reportBetween(15, 90) })
    report(95)
    return result
  },
)
