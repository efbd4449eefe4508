import { availableParallelism } from 'node:os'
import { CodedError } from '#common/errors.ts'
import type { FileInfos } from '#common/records.ts'
import { dev } from '../log/dev-log.ts'
import { runtime } from '../runtime.ts'
import { limited } from '../store/disk/queues.ts'
import { writeAside } from './aside.ts'
import {
  ffmpegTracker,
  mediaInput,
  MOST_PIXELS,
  PROGRESS,
  type Probe,
  type ProbedStream,
} from './ffmpeg-tracker.ts'
import { expectToTake } from './turns.ts'

const DAY = 86_400

/** Leaves room for everything else while many videos arrive at once. */
const screenshotJob = limited(Math.ceil(availableParallelism() / 2))

/** To look into a film of 700 kB may take ten seconds and a gigabyte, and somebody may send thirty. */
const looking = limited(2)

/** Size, length and streams of a video or a sound. */
export const getVideoMetaData = ({ path }: { path: string }) => looking(() => lookInto(path))

async function lookInto(path: string): Promise<FileInfos> {
  const { format, streams } = await ffmpegTracker.ffprobe(path)
  const infos: FileInfos = { ...displayedSize(streams), streams }

  const seconds = await lengthOf(path, format)
  const duration = Number(seconds.toPrecision(3))
  if (duration > 0 && duration <= DAY) infos.duration = duration
  else if (seconds) dev.error(`Suspicious duration value: ${duration} seconds for file: ${path}`)

  const location = format.tags?.['com.apple.quicktime.location.ISO6709'] ?? format.tags?.location
  if (location && location.length < 100) infos.location = location
  return infos
}

export interface Size {
  width: number
  height: number
}

export interface Film {
  /** Seconds, unrounded; 0 when the file doesn't tell. */
  length: number
  /** Frames a second. */
  frame_rate: number
  /** As it is shown; a film that was turned while it ran keeps the size of its beginning. */
  size: Size
  /** Filters that leave it its own size. */
  own_size: string[]
  /** Filters that give it the colours of other films. */
  colours: string[]
  has_sound: boolean
  /** The filter that gives its first sound two channels. */
  in_stereo: string
}

/** What the making of other films must know of one. */
export async function examineFilm(path: string): Promise<Film> {
  const { format, streams } = await ffmpegTracker.ffprobe(path)
  const picture = pictureOf(streams)
  const rate = quotient(picture?.avg_frame_rate, '/')
  const { width = 0, height = 0 } = displayedSize(streams)
  return {
    size: { width, height },
    own_size: width && height ? fitInto(width, height) : [],
    length: await lengthOf(path, format),
    // Recorders of browsers name no rate, and phones may name a thousand.
    frame_rate: rate >= 1 && rate <= 120 ? rate : 30,
    colours: coloursOf(picture),
    has_sound: streams.some(({ codec_type }) => codec_type === 'audio'),
    in_stereo: inStereo(streams.find(({ codec_type }) => codec_type === 'audio')?.channels),
  }
}

/** Left to itself, the transcoder makes one channel quieter when it becomes two. */
const inStereo = (channels = 2) =>
  channels === 1 ? 'pan=stereo|c0=c0|c1=c0' : 'aformat=channel_layouts=stereo'

const USUAL_NAMES = 'setparams=range=tv:colorspace=bt709:color_primaries=bt709:color_trc=bt709'

/** Filters that write colours as most films do. Unconverted, a photo or a small film beside others looks off. */
const usualColours = (matrix: string) => [
  `scale=in_color_matrix=${matrix}:out_color_matrix=bt709:out_range=tv`,
  USUAL_NAMES,
]

export const PHOTO_COLOURS = usualColours('bt601')

function coloursOf(picture: Partial<ProbedStream> = {}) {
  const { color_transfer = '', color_space = 'unknown', color_range, pix_fmt, height = 0 } = picture
  // Phones film in colours that only some screens have; elsewhere they look faded.
  if (['arib-std-b67', 'smpte2084'].includes(color_transfer))
    return ['zscale=primaries=709:transfer=709:matrix=709:range=limited:npl=203']
  // Players go by the size of a film that doesn't name its colours.
  const matrix = color_space !== 'unknown' ? 'auto' : height < 720 ? 'bt601' : 'bt709'
  const is_usual = [color_space, matrix].includes('bt709') && color_range !== 'pc' && pix_fmt === 'yuv420p'
  // A conversion to what they are takes a fifth of an export.
  return is_usual ? [USUAL_NAMES] : usualColours(matrix)
}

/** Recorders may write no length into the header; the last packet tells it. Of bare AAC, a wrong one is guessed. */
async function lengthOf(path: string, { duration, format_name }: Probe['format']): Promise<number> {
  return Number(duration) > 0 && format_name !== 'aac' ? Number(duration) : ffmpegTracker.lastMoment(path)
}

/** What the transcoder writes as `30000/1001` or `64:45`. */
function quotient(text = '', sign: string): number {
  const [above = NaN, below = NaN] = text.split(sign).map(Number)
  return above / below
}

const pictureOf = (streams: ProbedStream[]) =>
  streams.find(({ codec_type, disposition }) => codec_type === 'video' && !disposition?.attached_pic)

/** The size of the picture as it is shown: phones film lying down, and older cameras in pixels that aren't square. */
function displayedSize(streams: ProbedStream[]): Pick<FileInfos, 'width' | 'height' | 'ratio'> {
  const picture = pictureOf(streams)
  if (!picture?.width || !picture.height) return {}
  const rotation = picture.side_data_list?.find((data) => data.rotation)?.rotation ?? 0
  const w = Math.round(picture.width * (quotient(picture.sample_aspect_ratio, ':') || 1))
  const h = picture.height
  const [width, height] = Math.abs(rotation) % 180 === 90 ? [h, w] : [w, h]
  return { width, height, ratio: ratioOf(width, height) }
}

export const ratioOf = (width: number, height: number) => Number((height / width).toPrecision(4))

/** Pixels may be said to be hundreds of times as wide as they are high. */
const SQUARE_PIXELS = 'scale=min(iw*sar\\,8192):ih'

export const even = (size: number) => Math.ceil(size / 2) * 2

/** Filters that fit a picture into a black frame of exactly that size, its pixels made square. */
export function fitInto(width: number, height: number): string[] {
  const [w, h] = [even(width), even(height)]
  return [
    SQUARE_PIXELS,
    `scale=${w}:${h}:force_original_aspect_ratio=decrease`,
    `pad=${w}:${h}:(ow-iw)/2:(oh-ih)/2:black`,
    'setsar=1',
  ]
}

/** Films are made as large as they may be to be opened, and no larger. */
export function demandFilmSize({ width, height }: Size) {
  if (width * height <= MOST_PIXELS) return
  throw new CodedError('film_too_large', `A film can't be as large as ${width} × ${height}`)
}

const FULL_HD = 1920 * 1088

/**
 * A slow laptop makes films in full HD as fast as they are played, and a sound in a hundredth of its length. A large film
 * takes long to read, however small it becomes.
 */
export function expectFilm(seconds: number, ...sizes: Size[]) {
  const pixels = Math.max(0, ...sizes.map(({ width, height }) => width * height))
  expectToTake(seconds * (pixels / FULL_HD || 0.01))
}

/** Three hours in full HD. */
const LONGEST = 3 * 3600 * FULL_HD

/** Each run of the transcoder has its time; this is for films of many pieces, which would keep others waiting for days. */
export function demandFilmLength(seconds: number, { width, height }: Size) {
  if (seconds * width * height <= LONGEST) return expectFilm(seconds, { width, height })
  throw new CodedError('film_too_long', `A film of ${width} × ${height} can't last ${Math.round(seconds)} s`)
}

/** What cameras call 4K. */
const LARGE = 4096 * 2304

/**
 * H.264 for films of that size. The encoder holds the pictures to which it looks ahead, and its usual forty look no better
 * than ten. Each of its threads holds some, too: with one for each core, a phone's film in 4K takes more memory than it may.
 */
export function h264(size: Size): string[] {
  demandFilmSize(size)
  const pixels = size.width * size.height
  const is_huge = pixels > LARGE
  const few = ['-threads', '2', '-refs', '1', '-bf', '0', '-x264-params', 'sync-lookahead=0']
  return [
    ...['-c:v', 'libx264', '-rc-lookahead', is_huge ? '0' : '10'],
    ...(is_huge ? few : pixels > FULL_HD ? ['-threads', '6'] : []),
  ]
}

/** Even quality (less is better) that never passes the given number of kilobits a second. */
export const evenQuality = (video_bitrate: number, quality = 23) => [
  ...['-crf', `${quality}`, '-maxrate', `${video_bitrate}k`, '-bufsize', `${2 * video_bitrate}k`],
]

/**
 * Opens the picture and the first sound of a film: phones add surround tracks that nobody else reads, and the
 * transcoder prefers those. A part, in seconds, begins with the picture that is shown then, which may have come long
 * before: filters find it by `fps` with `start_time=0`.
 */
export function filmInput(path: string, part?: Part, picture = '0:V:0?'): string[] {
  if (!part) return [...mediaInput(path), '-map', picture, '-map', '0:a:0?']
  const { start, end } = part
  const from = ['-ss', `${start}`]
  const inputs = [...mediaInput(path, ['-noaccurate_seek', ...from]), ...mediaInput(path, from)]
  return [...inputs, '-map', picture, '-map', '1:a:0?', '-t', `${end - start}`]
}

interface Part {
  start: number
  end: number
}

/**
 * Writes the two stills of a film while it is made, beside it and under the names of its thumbnails: to open it twice
 * again takes longer. One that isn't there, since the film is shorter than it says, is made when it is asked for.
 */
function withStills(film: string, length: number, filters: string[]) {
  const half = Math.round((length / 2) * FRAME_RATE)
  const stills = [
    { name: '0', frame: 0 },
    { name: '50pc', frame: half },
  ]
  const graph = [
    `[0:V:0]${filters.join()},split=3[film]${stills.map(({ name }) => `[at${name}]`).join('')}`,
    ...stills.map(
      ({ name, frame }) =>
        `[at${name}]trim=start_frame=${frame}:end_frame=${frame + 1},${STILL_COLOURS}[still${name}]`,
    ),
  ]
  const outputs = stills.flatMap(({ name }) => [
    ...['-map', `[still${name}]`, ...STILL, ...ONE_PICTURE, `${film}.${name}.jpeg`],
  ])
  return { graph: graph.join(';'), outputs }
}

/** Pictures a second of the films that are made. */
export const FRAME_RATE = 30

const STILL_COLOURS = 'scale=out_color_matrix=bt601:out_range=pc'
const STILL = ['-c:v', 'mjpeg', '-q:v', '2']
const ONE_PICTURE = ['-frames:v', '1', '-f', 'image2pipe']

/** Players may begin before they have all of it. */
export const MP4 = ['-movflags', '+faststart', '-f', 'mp4']

export interface Conversion {
  source: string
  destination: string
  image_width?: number
  image_height?: number
  /** Bitrates are kilobits a second. */
  video_bitrate?: number | 'no_video'
  audio_bitrate?: number | 'no_audio'
  trim_start?: number
  trim_end?: number
  reportProgress?: (percent: number) => void
}

/** Makes an MP4 that every browser plays; without its picture it is a sound file. */
export async function convertVideoToStandardFormat({
  source,
  destination,
  image_width,
  image_height,
  video_bitrate = 4000,
  audio_bitrate = 192,
  trim_start,
  trim_end,
  reportProgress,
}: Conversion) {
  const film = await examineFilm(source)
  const { length, colours } = film
  const is_cut = trim_start !== undefined && trim_end !== undefined
  const part = is_cut ? { start: trim_start, end: trim_end } : undefined
  const sound =
    audio_bitrate === 'no_audio'
      ? ['-an']
      : ['-c:a', 'aac', '-b:a', `${audio_bitrate}k`, '-af', 'aresample=44100']
  const picture: string[] = []
  const seconds = is_cut ? Math.min(trim_end, length) - trim_start : length
  let stills: ReturnType<typeof withStills> | undefined

  if (video_bitrate === 'no_video' || !film.size.width) {
    expectFilm(seconds)
    picture.push('-vn', '-avoid_negative_ts', 'make_zero')
  } else {
    const wished = image_width && image_height ? { width: image_width, height: image_height } : undefined
    expectFilm(seconds, film.size, wished ?? film.size)
    const size = wished ? fitInto(wished.width, wished.height) : film.own_size
    const filters = [...size, ...colours, `fps=${FRAME_RATE}:start_time=0`, 'format=yuv420p', PROGRESS]
    stills = withStills(destination, seconds, filters)
    picture.push(...h264(wished ?? film.size), ...evenQuality(video_bitrate))
    picture.push('-preset', 'fast')
  }
  await ffmpegTracker.createTrackedFfmpeg({
    args: [
      ...(stills ? ['-filter_complex', stills.graph] : []),
      ...filmInput(source, part, stills && '[film]'),
      ...[...picture, ...sound, ...MP4, destination, ...(stills?.outputs ?? [])],
    ],
    length: seconds,
    reportProgress,
  })
  dev.logverbose('Video conversion completed')
}

/** Writes the frame that is shown when a part of the film, from 0 to 1, is over. */
export async function makeVideoScreenshot(
  video: string,
  screenshot: string,
  { duration = 0, streams = [] }: FileInfos,
  part: number,
) {
  const input = mediaInput(video, ['-ss', `${duration * part}`])
  const colours = [...coloursOf(pictureOf(streams as ProbedStream[])), STILL_COLOURS]
  const filters = [SQUARE_PIXELS, ...colours, 'setsar=1']
  const frame = ['-map', '0:V:0', '-vf', filters.join(), ...STILL]
  await onePicture(video, screenshot, [...input, ...frame])
}

/**
 * The whole sound is held in memory until it is drawn, and silence of a day fits into 100 kB: so it is drawn from few
 * samples, and from four hours at most.
 */
const SAMPLES = 8000
const WAVEFORM =
  'color=c=white:s=3000x2000[bg];' +
  `[0:a]aformat=channel_layouts=mono,aresample=${SAMPLES},asetnsamples=${SAMPLES},` +
  `atrim=end_sample=${4 * 3600 * SAMPLES},showwavespic=s=3000x2000:colors=#fc4b60[fg];` +
  '[bg][fg]overlay=format=auto'

export async function makeWaveform(sound: string, screenshot: string) {
  await onePicture(sound, screenshot, [...mediaInput(sound), '-filter_complex', WAVEFORM, '-c:v', 'png'])
}

/** Seconds. What takes longer has no picture: others wait for theirs. */
const PATIENCE = 60

async function onePicture(media: string, screenshot: string, args: string[]) {
  const options = { ...runtime.settings.ffmpeg_options, timeout: PATIENCE }
  const make = (aside: string) =>
    ffmpegTracker.createTrackedFfmpeg({ args: [...args, ...ONE_PICTURE, aside], options })
  await screenshotJob(() => writeAside(screenshot, make))
}
