import { copyFile } from 'node:fs/promises'
import { join } from 'node:path'
import { folderAbove, parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { ffmpegTracker } from '../../media/ffmpeg-tracker.ts'
import { convertAndCopyImage } from '../../media/images.ts'
import { MP4 } from '../../media/videos.ts'
import { getFile } from '../../store/file.ts'
import { getFolder } from '../../store/folder.ts'
import { fileOfFolder, getPathToMedia } from '../../store/paths.ts'
import { attempt, list, number, optional, orElse, output, record, text, word } from '../instructions.ts'
import { recipe, type Job } from '../recipe.ts'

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
  async (job, { field, images_meta, frame_rate, output_format, video_bitrate, ...size }) => {
    const frames = field
      ? await framesOf(job.path_to_folder, images((await getFolder(job))[field]))
      : await framesOf(folderAbove(job.path_to_folder) ?? ROOT, images_meta ?? [])
    if (frames.length === 0) throw new Error('There are no pictures to animate')
    job.report(5)
    await prepare(job, frames, size)
    job.report(20)

    const length = frames.length / frame_rate
    // A folder's name may hold a percent sign, which would otherwise begin a number.
    const pictures = join(job.work_folder.replaceAll('%', '%%'), 'img-%04d.jpeg')
    const input = ['-framerate', `${frame_rate}`, '-i', pictures]
    const run = { length, reportProgress: job.reportBetween(21, 90) }
    const result = join(job.work_folder, `stopmotion.${output_format}`)
    if (output_format === 'gif') {
      const palette = join(job.work_folder, 'palette.png')
      await ffmpegTracker.createTrackedFfmpeg({ args: [...input, '-vf', 'palettegen', palette] })
      const filter = '[0]fps=30[frames];[frames][1]paletteuse=diff_mode=rectangle'
      const args = [
        ...input,
        '-i',
        palette,
        '-filter_complex',
        filter,
        '-t',
        `${length}`,
        '-f',
        'gif',
        result,
      ]
      await ffmpegTracker.createTrackedFfmpeg({ args, ...run })
    } else {
      const silence = ['-f', 'lavfi', '-i', 'anullsrc=channel_layout=stereo:sample_rate=44100']
      const encoder = [
        '-c:v',
        'libx264',
        '-b:v',
        `${video_bitrate}k`,
        '-preset',
        'slow',
        '-tune',
        'animation',
      ]
      const args = [...input, ...silence, '-vf', 'fps=30,format=yuv420p', ...encoder, '-c:a', 'aac']
      args.push('-t', `${length}`, ...MP4, result)
      await ffmpegTracker.createTrackedFfmpeg({ args, ...run })
    }
    job.report(95)
    return result
  },
)

/** The absolute path of each frame's picture; what is no picture, or gone, is left out. */
async function framesOf(path_to_folder: ContentPath, wanted: ReturnType<typeof images>): Promise<string[]> {
  const found = await Promise.all(
    wanted.map(async ({ m, d }) => {
      const path_to_meta = fileOfFolder(path_to_folder, m)
      const file = await getFile({ path_to_meta }).catch(() => undefined)
      if (file?.$type !== 'image') return []
      return Array<string>(Math.round(d) || 1).fill(
        getPathToMedia(parentPath(path_to_meta), file.$media_filename),
      )
    }),
  )
  return found.flat()
}

/** Writes the frames in the size of the film, under the numbers that the transcoder reads in turn. */
async function prepare(
  { work_folder, reportBetween }: Job,
  frames: string[],
  { output_width: width, output_height: height }: { output_width: number; output_height: number },
) {
  const report = reportBetween(6, 19)
  const numbered = (place: number) => join(work_folder, `img-${String(place).padStart(4, '0')}.jpeg`)
  const placesOf = Map.groupBy(frames.keys(), (place) => frames[place]!)
  let done = 0
  await Promise.all(
    [...placesOf].map(async ([source, places]) => {
      const [first, ...repeats] = places.map(numbered)
      await convertAndCopyImage({ source, destination: first!, width, height })
      for (const repeat of repeats) await copyFile(first!, repeat)
      done += places.length
      report((100 * done) / frames.length)
    }),
  )
}
