import { availableParallelism } from 'node:os'
import type { FileInfos } from '#common/records.ts'
import { dev } from '../log/dev-log.ts'
import { writeAside } from './aside.ts'
import { ffmpegTracker, mediaInput, type Probe, type ProbedStream } from './ffmpeg-tracker.ts'
import { limited } from './limited.ts'

const DAY = 86_400

/** Leaves room for everything else while many videos arrive at once. */
const screenshotJob = limited(Math.ceil(availableParallelism() / 2))

/** Size, length and streams of a video or a sound. */
export async function getVideoMetaData({ path }: { path: string }): Promise<FileInfos> {
  const { format, streams } = await ffmpegTracker.ffprobe(path)
  const infos: FileInfos = { ...displayedSize(streams), streams }

  const seconds = await lengthOf(path, format)
  const duration = Number(seconds.toPrecision(3))
  if (duration > 0 && duration <= DAY) infos.duration = duration
  else if (seconds) dev.error(`Suspicious duration value: ${duration} seconds for file: ${path}`)

  const location = format.tags?.['com.apple.quicktime.location.ISO6709'] ?? format.tags?.location
  if (location) infos.location = location
  return infos
}

/** The length in seconds, unrounded; 0 when the file doesn't tell. Recorders of browsers write none into the header. */
export async function lengthOf(path: string, format?: Probe['format']): Promise<number> {
  format ??= (await ffmpegTracker.ffprobe(path)).format
  return Number(format.duration) > 0 ? Number(format.duration) : ffmpegTracker.lastMoment(path)
}

export async function hasAudioTrack({ video_path }: { video_path: string }): Promise<boolean> {
  try {
    const { streams } = await ffmpegTracker.ffprobe(video_path)
    return streams.some(({ codec_type }) => codec_type === 'audio')
  } catch (error) {
    dev.error('Error getting video metadata in hasAudioTrack:', error)
    return false
  }
}

/** The size of the picture as it is shown: phones film lying down and note the turn beside it. */
function displayedSize(streams: ProbedStream[]): Pick<FileInfos, 'width' | 'height' | 'ratio'> {
  const picture = streams.find((stream) => stream.codec_type === 'video' && !stream.disposition?.attached_pic)
  if (!picture?.width || !picture.height) return {}
  const rotation = picture.side_data_list?.find((data) => data.rotation)?.rotation ?? 0
  const { width: w, height: h } = picture
  const [width, height] = Math.abs(rotation) % 180 === 90 ? [h, w] : [w, h]
  return { width, height, ratio: ratioOf(width, height) }
}

export const ratioOf = (width: number, height: number) => Number((height / width).toPrecision(4))

export const even = (size: number) => Math.ceil(size / 2) * 2

/** Filters that fit a picture into a black frame of exactly that size, its pixels made square. */
export function fitInto(width: number, height: number): string[] {
  const [w, h] = [even(width), even(height)]
  return [
    'scale=iw*sar:ih',
    `scale=${w}:${h}:force_original_aspect_ratio=decrease`,
    `pad=${w}:${h}:(ow-iw)/2:(oh-ih)/2:black`,
    'setsar=1',
  ]
}

/** H.264 of even quality that never passes the given number of kilobits a second. */
export function h264(video_bitrate: number): string[] {
  return [
    '-c:v',
    'libx264',
    '-crf',
    '23',
    '-maxrate',
    `${video_bitrate}k`,
    '-bufsize',
    `${2 * video_bitrate}k`,
  ]
}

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
  const trim = trim_start !== undefined && trim_end !== undefined
  const before = trim ? ['-ss', String(trim_start), '-to', String(trim_end)] : []
  const sound =
    audio_bitrate === 'no_audio'
      ? ['-an']
      : ['-c:a', 'aac', '-b:a', `${audio_bitrate}k`, '-af', 'aresample=44100']
  const picture: string[] = []

  if (video_bitrate === 'no_video') {
    before.push('-fflags', '+genpts')
    picture.push('-vn', '-avoid_negative_ts', 'make_zero')
  } else {
    const size =
      image_width && image_height
        ? fitInto(image_width, image_height)
        : ['scale=ceil(iw*sar/2)*2:ceil(ih/2)*2', 'setsar=1']
    const filters = [...size, 'fps=30', 'format=yuv420p']
    picture.push('-vf', filters.join(','), ...h264(video_bitrate), '-preset', 'fast')
  }
  await ffmpegTracker.createTrackedFfmpeg({
    args: [
      ...mediaInput(source, before),
      ...picture,
      ...sound,
      '-f',
      'mp4',
      '-movflags',
      '+faststart',
      destination,
    ],
    length: await lengthOf(source),
    reportProgress,
  })
  dev.logverbose('Video conversion completed')
}

/** Writes the frame that stands at a part of the video's length: 0 is the first, 0.5 the one in the middle. */
export async function makeVideoScreenshot(video: string, screenshot: string, part: number) {
  await screenshotJob(async () => {
    const moment = part ? part * (await lengthOf(video)) : 0
    await onePicture(screenshot, [
      ...mediaInput(video, ['-ss', String(moment)]),
      ...['-map', '0:V:0', '-vf', 'scale=iw*sar:ih,setsar=1', '-c:v', 'mjpeg', '-q:v', '2'],
    ])
  })
}

const WAVEFORM =
  'color=c=white:s=3000x2000[bg];' +
  '[0:a]aformat=channel_layouts=mono,showwavespic=s=3000x2000:colors=#fc4b60[fg];' +
  '[bg][fg]overlay=format=auto'

export async function makeWaveform(sound: string, screenshot: string) {
  await screenshotJob(() =>
    onePicture(screenshot, [...mediaInput(sound), '-filter_complex', WAVEFORM, '-c:v', 'png']),
  )
}

async function onePicture(screenshot: string, args: string[]) {
  await writeAside(screenshot, (aside) =>
    ffmpegTracker.createTrackedFfmpeg({ args: [...args, '-frames:v', '1', '-f', 'image2pipe', aside] }),
  )
}
