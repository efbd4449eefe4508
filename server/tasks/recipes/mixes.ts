/*
 * Two recipes that bring a picture or a film together with a sound from another file. Both examine
 * their sources first, since the lengths decide where the result ends, and then hand one run of
 * the transcoder to `makeFilm`. The width, height and bitrate come from the shared `output`
 * readers.
 */
import { join } from 'node:path'
import { mediaInput } from '../../media/ffmpeg-tracker.ts'
import { convertAndCopyImage } from '../../media/images.ts'
import { examineFilm, expectFilm, fitInto, h264, PHOTO_COLOURS } from '../../media/videos.ts'
import { makeFilm } from '../film.ts'
import { media, number, optional, output } from '../instructions.ts'
import { recipe } from '../recipe.ts'

const sound = ['-c:a', 'aac', '-b:a', '192k']

/** Makes a film of a picture that lasts as long as a sound. */
export const mixAudioAndImage = recipe(
  { base_image_path: media, base_audio_path: media, ...output },
  async (job, { base_image_path, base_audio_path, output_width, output_height, video_bitrate }) => {
    job.report(5)
    const size = { width: output_width, height: output_height }
    const encoder = [...h264(size), '-b:v', `${video_bitrate}k`, '-tune', 'stillimage']
    const picture = join(job.work_folder, 'picture.jpeg')
    await convertAndCopyImage({ source: base_image_path, destination: picture, ...size })
    const { length } = await examineFilm(base_audio_path)
    job.report(10)
    // The picture already has its final size, so no filter scales it. It is repeated without end,
    // so the sound must end the film: by its length or, where that is 0, by `-shortest`.
    return makeFilm(job, {
      args: [
        ...['-framerate', '30', '-i', picture, ...mediaInput(base_audio_path)],
        ...['-map', '0:v:0', '-vf', [...PHOTO_COLOURS, 'loop=-1:1', 'format=yuv420p'].join()],
        ...encoder,
        ...['-map', '1:a:0', ...sound, ...(length ? ['-t', `${length}`] : ['-shortest'])],
      ],
      length,
      size,
    })
  },
)

/** Puts a sound on a film in place of its own. Without a `duration` it lasts as long as the longer of them. */
export const mixAudioAndVideo = recipe(
  { base_video_path: media, base_audio_path: media, duration: optional(number({ min: 0.01 })), ...output },
  async (job, { base_video_path, base_audio_path, duration, output_width, output_height, video_bitrate }) => {
    job.report(5)
    const size = { width: output_width, height: output_height }
    const encoder = [...h264(size), '-b:v', `${video_bitrate}k`]
    const { frame_rate, colours, length, size: own } = await examineFilm(base_video_path)
    // The sound is examined only when no duration was given: a film of 4 seconds and a sound of 6
    // give 6.
    duration ??= Math.max(length, (await examineFilm(base_audio_path)).length)
    // Only pictures that exist and are used count: 10 seconds wanted of a film of 4 are checked as
    // 4.
    expectFilm(Math.min(duration, length), own)
    const filters = [
      ...fitInto(output_width, output_height),
      ...colours,
      `fps=${frame_rate}`,
      'format=yuv420p',
    ]
    job.report(10)
    // `apad` adds silence without end, so `-t` has to stop it. The pictures aren't prolonged and
    // may end before the sound.
    return makeFilm(job, {
      args: [
        ...[...mediaInput(base_video_path), ...mediaInput(base_audio_path), '-t', `${duration}`],
        ...['-map', '0:V:0', '-vf', filters.join(','), ...encoder],
        ...['-map', '1:a:0', '-af', 'apad', ...sound],
      ],
      length: duration,
      size,
    })
  },
)
