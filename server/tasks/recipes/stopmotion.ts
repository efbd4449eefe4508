import { access, copyFile, link } from 'node:fs/promises'
import { join } from 'node:path'
import { CodedError } from '#common/errors.ts'
import { folderAbove, parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { ffmpegTracker } from '../../media/ffmpeg-tracker.ts'
import { convertAndCopyImage } from '../../media/images.ts'
import { demandFilmLength, h264, MP4, PHOTO_COLOURS, type Size } from '../../media/videos.ts'
import { giveWay, sideBySide } from '../../store/disk/slices.ts'
import { aMoment, getFile } from '../../store/file.ts'
import { getFolder } from '../../store/folder.ts'
import { fileOfFolder, getPathToFolder, getPathToMedia } from '../../store/paths.ts'
import {
  attempt,
  list,
  number,
  optional,
  orElse,
  output,
  readInstructions,
  record,
  text,
  word,
} from '../instructions.ts'
import { recipe, type Job } from '../recipe.ts'

const MOST_FRAMES = 50_000

/** A picture of the film: its meta file, and for how many frames it stays. */
const image = record({ m: text, d: orElse(number({ max: 10_000 }), 1) })
const images = list((given) => image(typeof given === 'string' ? { m: given } : given))

/** Turns a list of pictures into a film or an animated GIF. */
export const stopmotion = recipe(
  {
    field: attempt(text),
    images_meta: optional(images),
    frame_rate: orElse(number({ min: 0.01, max: 120 }), 4),
    output_format: orElse(word('mp4', 'gif'), 'mp4'),
    ...output,
  },
  async (job, { field, images_meta, frame_rate, output_format, video_bitrate, ...made }) => {
    const { path_to_folder } = job
    const size = { width: made.output_width, height: made.output_height }
    const encoder = [...h264(size), '-b:v', `${video_bitrate}k`]
    const frames = field
      ? await framesOf(path_to_folder, await listIn(path_to_folder, field))
      : await framesOf(folderAbove(path_to_folder) ?? ROOT, images_meta ?? [])
    if (frames.length === 0) throw new Error('There are no pictures to animate')
    const length = frames.length / frame_rate
    demandFilmLength(length, size)
    job.report(5)
    await prepare(job, frames, size)
    job.report(20)

    // A folder's name may hold a percent sign, which would otherwise begin a number.
    const pictures = join(job.work_folder.replaceAll('%', '%%'), 'img-%04d.jpeg')
    const input = ['-framerate', `${frame_rate}`, '-i', pictures]
    const result = join(job.work_folder, `stopmotion.${output_format}`)
    const output_args = output_format === 'gif' ? await asGIF(job, input) : asFilm(encoder)
    await ffmpegTracker.createTrackedFfmpeg({
      args: [...input, ...output_args, '-t', `${length}`, result],
      length,
      reportProgress: job.reportBetween(21, 90),
    })
    job.report(95)
    return result
  },
)

/** With a silent sound, since other films can only be joined to those that have one. */
const asFilm = (encoder: string[]) => [
  ...['-f', 'lavfi', '-i', 'anullsrc=channel_layout=stereo:sample_rate=44100', '-c:a', 'aac'],
  ...['-vf', [...PHOTO_COLOURS, 'fps=30', 'format=yuv420p'].join()],
  ...[...encoder, '-preset', 'slow', '-tune', 'animation', ...MP4],
]

/** A GIF has 256 colours: they are chosen from all its pictures before the first is written. */
async function asGIF({ work_folder }: Job, input: string[]) {
  const palette = join(work_folder, 'palette.png')
  await ffmpegTracker.createTrackedFfmpeg({ args: [...input, '-vf', 'palettegen', palette] })
  const filter = '[0]fps=30[frames];[frames][1]paletteuse=diff_mode=rectangle'
  return ['-i', palette, '-filter_complex', filter, '-f', 'gif']
}

async function listIn(path_to_folder: ContentPath, field: string) {
  return readInstructions({ [field]: images }, await getFolder({ path_to_folder }))[field]!
}

/** The absolute path of each frame's picture; what is no picture, or gone, is left out. */
async function framesOf(path_to_folder: ContentPath, wanted: ReturnType<typeof images>): Promise<string[]> {
  if (wanted.reduce((sum, { d }) => sum + d, 0) > MOST_FRAMES)
    throw new CodedError('film_too_long', 'The animation is too long')
  const in_time = aMoment()
  const found = await sideBySide(wanted, async ({ m, d }) => {
    // there may be ten thousand, each with a long record, or none of them
    await giveWay()
    const path_to_meta = fileOfFolder(path_to_folder, m)
    const file = await getFile({ path_to_meta, in_time }).catch(() => undefined)
    if (file?.$type !== 'image') return []
    return Array<string>(Math.round(d) || 1).fill(
      getPathToMedia(parentPath(path_to_meta), file.$media_filename),
    )
  })
  // Without their folder, which may have moved, all of them would seem to be gone.
  await access(getPathToFolder(path_to_folder))
  return found.flat()
}

/** Gives a picture that stays more names: copied once a frame, it would fill the disk. */
async function nameAgain(picture: string, names: string[]) {
  for (const name of names)
    try {
      await link(picture, name)
    } catch {
      // some disks know only a thousand names for a file, or a single one
      await copyFile(picture, name)
      picture = name
    }
}

/** Writes the frames in the size of the film, under the numbers that the transcoder reads in turn. */
async function prepare({ work_folder, reportBetween }: Job, frames: string[], size: Size) {
  const report = reportBetween(6, 19)
  const numbered = (place: number) => join(work_folder, `img-${String(place).padStart(4, '0')}.jpeg`)
  const placesOf = Map.groupBy(frames.keys(), (place) => frames[place]!)
  let done = 0
  await Promise.all(
    [...placesOf].map(async ([source, places]) => {
      const [first, ...repeats] = places.map(numbered)
      await convertAndCopyImage({ source, destination: first!, ...size })
      await nameAgain(first!, repeats)
      done += places.length
      report((100 * done) / frames.length)
    }),
  )
}
