/*
 * Looks up an effect by name and lets it turn its options into picture filters, which are then
 * joined with those for size and colour into one call of the transcoder. An effect only describes
 * the change, so a missing option fails before the film is examined. Playing backwards has no
 * entry in the table: it is the one name that passes without a look, and it goes to a routine of
 * its own that works in pieces.
 */
import { mediaInput } from '../../media/ffmpeg-tracker.ts'
import { evenQuality, examineFilm, expectFilm, fitInto, h264 } from '../../media/videos.ts'
import { makeFilm } from '../film.ts'
import { attempt, colour, flag, media, number, orElse, output, record, text, word } from '../instructions.ts'
import { recipe } from '../recipe.ts'
import { reverseFilm } from './reverse.ts'

const options = record({
  color_filter: attempt(colour),
  /** Percent of the normal speed. */
  playback_speed: attempt(number({ max: 100_000 })),
  rotation: attempt(word('cw', 'ccw')),
  flip: attempt(word('hflip', 'vflip', 'hflip, vflip')),
})

interface Look {
  /** Filters for a picture that fits the film, or that keeps its own size. */
  picture: string[]
  keeps_size?: boolean
  /** How many times faster it plays. */
  speed?: number
}

type Options = ReturnType<typeof options>
type Effect = (options: Options, size: { width: number; height: number }) => Look

const notSet = (what: string) => new Error(`Failed to create video for filter: ${what} is not set correctly`)

const atSpeed =
  (usual: number): Effect =>
  ({ playback_speed }) => {
    // A speed that is missing or 0 falls back to the usual one. At 200 percent the speed is 2 and
    // each picture's time is multiplied by 0.5.
    const speed = (playback_speed ?? 0) / 100 || usual
    return { picture: [`setpts=${1 / speed}*PTS`], speed }
  }

const effects: Record<string, Effect> = {
  black_and_white: () => ({ picture: ['hue=s=0'] }),
  colored_filter({ color_filter }, { width, height }) {
    if (!color_filter) throw notSet('color')
    // The layer has no end of its own, so shortest=1 stops it with the film. Blending needs two
    // pictures of equal size, hence the wished size, into which the film is fitted beforehand.
    const layer = `color=c=${color_filter}:s=${width}x${height}[layer]`
    return { picture: [`format=yuv420p[film];${layer};[film][layer]blend=shortest=1:all_mode=overlay`] }
  },
  slow_down: atSpeed(0.5),
  speed_up: atSpeed(2),
  rotate({ rotation }) {
    if (!rotation) throw notSet('rotation')
    // For transpose, 1 is a quarter turn clockwise and 2 one the other way.
    return { picture: [`transpose=${rotation === 'cw' ? 1 : 2}`], keeps_size: true }
  },
  mirror({ flip }) {
    if (!flip) throw notSet('flip')
    // The value is a filter as it stands; "hflip, vflip" makes two, since a comma separates
    // filters.
    return { picture: [flip] }
  },
}

/** Makes a film from another with one effect. */
export const videoEffects = recipe(
  {
    base_media_path: media,
    effect_type: attempt(text),
    effect_opts: orElse(options, {} as Options),
    keep_audio_track: flag,
    ...output,
  },
  async (job, { base_media_path, effect_type = '', effect_opts, keep_audio_track, ...wished }) => {
    job.report(5)
    const wished_size = { width: wished.output_width, height: wished.output_height }
    // Only the table's own names count: "toString" would otherwise find an inherited function.
    const effect = Object.hasOwn(effects, effect_type) ? effects[effect_type] : undefined
    if (!effect && effect_type !== 'reverse') throw notSet('effect type')
    const look = effect?.(effect_opts, wished_size)

    const film = await examineFilm(base_media_path)
    const { length, has_sound, colours } = film
    const size = look?.keeps_size ? film.size : wished_size
    const encoder = [...h264(size), ...[...evenQuality(wished.video_bitrate, 22), '-preset', 'fast']]
    const keeps_sound = keep_audio_track && has_sound
    // also one that plays faster is read whole
    expectFilm(length, film.size, size)
    if (!look)
      return reverseFilm(job, {
        ...{ source: base_media_path, length, colours, encoder, ...size },
        in_stereo: keeps_sound ? film.in_stereo : undefined,
      })

    const { picture, keeps_size, speed } = look
    const filters = [...(keeps_size ? film.own_size : fitInto(size.width, size.height)), ...picture]
    // The capital V passes over cover pictures, which a small v would accept as video.
    const args = [...mediaInput(base_media_path), '-map', '0:V:0']
    args.push('-vf', [...filters, ...colours, 'fps=30', 'format=yuv420p'].join(','), ...encoder)
    // The atempo filter goes no lower than 0.5, so a slower film loses its sound.
    if (!keeps_sound || (speed && speed < 0.5)) args.push('-an')
    else
      args.push('-map', '0:a:0', ...(speed ? ['-af', `atempo=${speed}`] : []), '-c:a', 'aac', '-b:a', '192k')
    // Twelve seconds at half speed last 12 / 0.5 = 24.
    return makeFilm(job, { args, length: length / (speed ?? 1), size })
  },
)
