/*
 * Turns a list of pictures and films into one film in three stages. All entries are first checked
 * and described as clips, then each clip is encoded into a piece of its own, with crossfades as
 * separate pieces, and at last the pieces are joined in order. The order of `pieces` is therefore
 * the order of the film, and the clips must be worked through one after the other.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { CodedError } from '#common/errors.ts'
import { dev } from '../../log/dev-log.ts'
import { mediaInput } from '../../media/ffmpeg-tracker.ts'
import { convertAndCopyImage } from '../../media/images.ts'
import { expectToTake } from '../../media/turns.ts'
import {
  demandFilmLength,
  examineFilm,
  expectFilm,
  h264,
  PHOTO_COLOURS,
  type Size,
} from '../../media/videos.ts'
import { attempt, list, media, number, orElse, output, record, word } from '../instructions.ts'
import { cutClips, makeBody, makeCrossfade, type Clip } from './montage-clips.ts'
import { joinPieces, type Piece } from '../pieces.ts'
import { recipe, type Job } from '../recipe.ts'

/** Seconds that are shown of a film whose length can't be found. */
const UNKNOWN_LENGTH = 2

const transition = orElse(word('fade', 'none'), 'none')
/**
 * An unknown `type` is read as undefined instead of refused, and `prepareClips` then leaves the
 * entry out, as it does with sounds.
 */
const item = record({
  path: media,
  type: attempt(word('image', 'video')),
  transition_in: transition,
  transition_out: transition,
  image_duration: orElse(number({ min: 0.05, max: 3600 }), 2),
})
type Item = ReturnType<typeof item>

/** Joins pictures and films into one film, with fades where they are wanted. */
export const videoAssemblage = recipe(
  { montage: orElse(list(item, 1000), []), ...output },
  async (job, { montage, output_width: width, output_height: height, video_bitrate }) => {
    job.report(5)
    if (montage.length === 0) throw new Error('no-montage-in-instructions')
    job.report(10)
    // each has a run of the transcoder for itself, however short it is
    expectToTake(montage.length)
    const clips = await prepareClips(job, montage, { width, height })
    job.report(35)

    const encoder = [...h264({ width, height }), '-b:v', `${video_bitrate}k`]
    const film = { work_folder: job.work_folder, width, height, encoder }
    const cuts = cutClips(clips)
    const pieces: Piece[] = []
    for (const [i, clip] of cuts.entries()) {
      // Clips share the progress from 36 to 94 evenly: with four of them, the first goes from 36
      // to 50.5 and the second from there to 65.
      const share = (clips_done: number) => 36 + (58 * clips_done) / cuts.length
      const body = await makeBody(film, clip, job.reportBetween(share(i), share(i + 1)))
      // A crossfade needs the tail of the clip before, made in the last round, and the head of
      // this one, made just above. It goes in front of the body, which lacks those frames.
      if (clip.shared_before) pieces.push(await makeCrossfade(film, clip))
      pieces.push(body)
    }
    const result = await joinPieces(job, pieces)
    job.report(95)
    return result
  },
)

async function prepareClips(job: Job, montage: readonly Item[], size: Size) {
  const clips: Clip[] = []
  const pictures: { source: string; destination: string }[] = []
  let whole = 0
  for (const [place, { path, type, transition_in, transition_out, image_duration }] of montage.entries()) {
    // Comes before the type is looked at, so a missing file stops the montage even if its entry
    // would be left out.
    if (!existsSync(path)) {
      dev.error(`Missing media file: ${path}`)
      throw new CodedError(
        'media_is_missing',
        `Missing media file at position ${place + 1}. Please check if the file exists and try again.`,
      )
    }
    const fades = { fades_in: transition_in === 'fade', fades_out: transition_out === 'fade' }
    if (type === 'image') {
      const picture = join(job.work_folder, `picture-${place}.jpeg`)
      pictures.push({ source: path, destination: picture })
      clips.push({
        input: ['-i', picture],
        length: image_duration,
        colours: PHOTO_COLOURS,
        ...fades,
      })
    } else if (type === 'video') {
      const { length, size: own, has_sound, in_stereo, colours } = await examineFilm(path)
      expectFilm(length, own)
      // Without a sound this stays undefined, and `makeBody` puts silence in its place.
      const sound = has_sound ? in_stereo : undefined
      clips.push({ input: mediaInput(path), length: length || UNKNOWN_LENGTH, sound, colours, ...fades })
    } else continue
    // Adds up whole clips, without taking off the frames that crossfades share.
    demandFilmLength((whole += clips.at(-1)!.length), size)
  }
  if (clips.length === 0) throw new Error('No videos to merge')
  // Pictures are converted only once every entry has passed, but before returning, as the clips
  // already name the converted files as their input.
  for (const picture of pictures) await convertAndCopyImage({ ...picture, ...size })
  return clips
}
