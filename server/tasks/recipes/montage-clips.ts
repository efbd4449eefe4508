import { join } from 'node:path'
import { ffmpegTracker, PROGRESS } from '../../media/ffmpeg-tracker.ts'
import { fitInto, FRAME_RATE } from '../../media/videos.ts'
import { discard } from '../../store/disk/patience.ts'
import { pieceOutput, seconds, SOUND_IN_TIME, type Piece } from '../pieces.ts'

/** Fades last a fifth of a second, but never more than a third of a clip. */
const LONGEST_FADE = 6

export interface Clip {
  /** What the transcoder reads. */
  input: string[]
  /** Seconds. */
  length: number
  /** The filter that gives its sound two channels, when it has one. */
  sound?: string
  /** Filters that give it the colours of the film. */
  colours: string[]
  /** The first clip fades in from black, any other from the clip before it. */
  fades_in: boolean
  /** Only the last clip fades out, to black. */
  fades_out: boolean
}

interface Cut extends Clip {
  number: number
  frames: number
  from_black: number
  to_black: number
  /** The frames that it shares with the clip before it, and with the one after it. */
  shared_before: number
  shared_after: number
}

export interface Film {
  work_folder: string
  width: number
  height: number
  encoder: string[]
}

/** Counts the frames of each clip and of the fades at its ends. */
export function cutClips(clips: Clip[]): Cut[] {
  const frames = clips.map(({ length }) => Math.max(1, Math.round(length * FRAME_RATE)))
  const fades = frames.map((count) => Math.min(LONGEST_FADE, Math.floor(count / 3)))
  const shared = clips.map(({ fades_in }, i) => (fades_in && i > 0 ? Math.min(fades[i - 1]!, fades[i]!) : 0))
  return clips.map((clip, i) => ({
    ...clip,
    number: i,
    frames: frames[i]!,
    from_black: clip.fades_in && i === 0 ? fades[i]! : 0,
    to_black: clip.fades_out && i === clips.length - 1 ? fades[i]! : 0,
    shared_before: shared[i]!,
    shared_after: shared[i + 1] ?? 0,
  }))
}

/** The filters that bring a clip into the form of the film. */
function formOf({ frames, from_black, to_black, colours, sound: in_stereo }: Cut, { width, height }: Film) {
  const picture = [
    ...[...fitInto(width, height), ...colours, `fps=${FRAME_RATE}:start_time=0`, 'format=yuv420p'],
    // A picture stays as long as it is wanted; a film whose sound is longer stands still at its end.
    ...['tpad=stop=-1:stop_mode=clone', `trim=end_frame=${frames}`, PROGRESS],
    from_black && `fade=in:0:${from_black}`,
    to_black && `fade=out:${frames - to_black}:${to_black}`,
  ]
  const sound = [
    ...[SOUND_IN_TIME, in_stereo, 'aformat=sample_fmts=fltp:channel_layouts=stereo', 'apad'],
    `atrim=end=${seconds(frames)}`,
    from_black && `afade=in:d=${seconds(from_black)}`,
    to_black && `afade=out:st=${seconds(frames - to_black)}:d=${seconds(to_black)}`,
  ]
  return [picture, sound].map((filters) => filters.filter(Boolean).join(','))
}

/** Makes the part that a clip has for itself. What it shares with its neighbours lies beside it, uncompressed. */
export async function makeBody(
  film: Film,
  clip: Cut,
  reportProgress: (percent: number) => void,
): Promise<Piece> {
  const { number, frames, shared_before, shared_after } = clip
  const [picture, sound] = formOf(clip, film)
  const parts = [
    { name: 'head', from: 0, to: shared_before },
    { name: 'body', from: shared_before, to: frames - shared_after },
    { name: 'tail', from: frames - shared_after, to: frames },
  ].filter(({ from, to }) => to > from)

  const all = (kind: string) => `split=${parts.length}${parts.map(({ name }) => `[${kind}${name}]`).join('')}`
  const graph = [
    `[0:V:0]${picture},${all('v')}`,
    `${clip.sound ? '[0:a:0]' : 'anullsrc=r=44100,'}${sound},a${all('a')}`,
    ...parts.flatMap(({ name, from, to }) => [
      `[v${name}]trim=start_frame=${from}:end_frame=${to},setpts=PTS-STARTPTS[v_${name}]`,
      `[a${name}]atrim=start=${seconds(from)}:end=${seconds(to)},asetpts=PTS-STARTPTS[a_${name}]`,
    ]),
  ]
  const body = join(film.work_folder, `body-${number}.mov`)
  const outputs = parts.flatMap(({ name }) => [
    ...['-map', `[v_${name}]`, '-map', `[a_${name}]`],
    ...(name === 'body' ? pieceOutput(film.encoder, body) : rawOutput(film, name, number)),
  ])
  await ffmpegTracker.createTrackedFfmpeg({
    args: [...clip.input, '-filter_complex', graph.join(';'), ...outputs],
    length: frames / FRAME_RATE,
    reportProgress,
  })
  return { path: body, frames: frames - shared_before - shared_after }
}

const rawFile = ({ work_folder }: Film, name: string, number: number) =>
  join(work_folder, `${name}-${number}.nut`)

const rawOutput = (film: Film, name: string, number: number) => [
  ...['-c:v', 'rawvideo', '-c:a', 'pcm_s16le', '-f', 'nut', rawFile(film, name, number)],
]

/** Lays the beginning of a clip over the end of the one before it. */
export async function makeCrossfade(film: Film, { number, shared_before: frames }: Cut): Promise<Piece> {
  const d = seconds(frames)
  const graph = [
    `[1:v]format=yuva420p,fade=in:0:${frames}:alpha=1[in]`,
    '[0:v][in]overlay,format=yuv420p[v]',
    `[0:a]afade=out:d=${d}[ends]`,
    `[1:a]afade=in:d=${d}[begins]`,
    `[ends][begins]amix=inputs=2:normalize=0,atrim=end=${d}[a]`,
  ]
  const path = join(film.work_folder, `crossfade-${number}.mov`)
  const ends = [rawFile(film, 'tail', number - 1), rawFile(film, 'head', number)]
  const inputs = ends.flatMap((end) => ['-i', end])
  const maps = ['-filter_complex', graph.join(';'), '-map', '[v]', '-map', '[a]']
  await ffmpegTracker.createTrackedFfmpeg({ args: [...inputs, ...maps, ...pieceOutput(film.encoder, path)] })
  // a film of a thousand clips would fill the disk with them
  await Promise.all(ends.map(discard))
  return { path, frames }
}
