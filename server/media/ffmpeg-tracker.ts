import { spawn, type ChildProcess } from 'node:child_process'
import { existsSync } from 'node:fs'
import { delimiter, dirname, isAbsolute, join } from 'node:path'
import { createInterface } from 'node:readline'
import { CodedError, codeOf, type ErrorCode } from '#common/errors.ts'
import { endWithUs } from '../exit-handler.ts'
import { dev } from '../log/dev-log.ts'
import { runtime, type Settings } from '../runtime.ts'
import { demandRoom } from '../store/disk/free-space.ts'
import { untilUnwanted } from './aside.ts'
import { inMemory, runProcess, setPriorityOf } from './run-process.ts'
import { expectToTake, runInTurn } from './turns.ts'

export interface FfmpegJob {
  /** Everything between the program's own options and the end of the command line, the output included. */
  args: string[]
  /** Seconds that count as 100 %; without it no progress is reported. */
  length?: number
  reportProgress?: (percent: number) => void
  options?: Settings['ffmpeg_options']
}

export interface ProbedStream {
  index: number
  codec_type?: string
  codec_name?: string
  channels?: number
  width?: number
  height?: number
  avg_frame_rate?: string
  sample_aspect_ratio?: string
  pix_fmt?: string
  color_range?: string
  color_space?: string
  color_transfer?: string
  disposition?: { attached_pic?: number }
  side_data_list?: { rotation?: number }[]
}

export interface Probe {
  format: { duration?: string; format_name?: string; tags?: Record<string, string> }
  streams: ProbedStream[]
}

/** A playlist uploaded as a video could make the transcoder read any file of the machine: only real media open. */
const MEDIA_FORMATS = 'mov,matroska,avi,flv,asf,wav,mp3,ogg,flac,aac,ac3,amr,aiff,caf,mpegts,mpeg'

/** All others stay in the file: they may be megabytes, even the name of a language, and go to everybody who sees its folder. */
const TAGS = 'stream_tags=:format_tags=location,com.apple.quicktime.location.ISO6709'

const COMMON_OPTIONS = '-hide_banner -loglevel error -nostdin -nostats -progress pipe:1 -y'.split(' ')
const KEPT_OUTPUT = 64 * 1024

/** Others who send what they have recorded wait for this: a film of 40 MB can take a minute. */
const SHORT_MS = 5000

const running = new Set<ChildProcess>()
let reportTimer: NodeJS.Timeout | undefined
let ending = false

/** Phones film in 33 million pixels. A film of 400 kB that claims four times as many takes 5 GB. */
export const MOST_PIXELS = 36_000_000

/**
 * A file of 6 kB can claim millions of pictures in each of a thousand tracks. Phones write ten, and no piece is larger:
 * the first when a film is only read, the other when its pictures are made.
 */
const MOST_TRACKS = ['-max_streams', '16']
const [PIECE_READ, PIECE_MADE] = ['120000000', '300000000']

/**
 * A phone's film in 4K takes four gigabytes while it is made lighter. One of 3 MB took all there are, by the texts that
 * its pictures held: each piece was small enough.
 */
const MOST_KILOBYTES = 6_000_000

/** Each thread that reads a film holds pictures of its own: with one for each core, 100 kB took 2 GB. */
const FEW_THREADS = ['-threads', '2']

/** Opens a media that somebody uploaded; `options` go before it. */
export function mediaInput(path: string, options: string[] = []): string[] {
  const limits = ['-format_whitelist', MEDIA_FORMATS, '-max_pixels', `${MOST_PIXELS}`, ...MOST_TRACKS]
  return [...options, ...limits, ...FEW_THREADS, '-i', path]
}

/**
 * A filter that tells how far the picture is. By itself, the transcoder is silent until each of its outputs has begun: a
 * still of the film's middle, or the end that fades into another film.
 */
export const PROGRESS = [
  // one in ten: small films are made at thousands of pictures a second
  'metadata=add:key=is:value=told:enable=not(mod(n\\,10))',
  'metadata=print:key=is:direct=1:file=-',
].join()

/** The one place where the transcoder starts. */
export const ffmpegTracker = {
  init() {
    ending = false
    reportTimer ??= setInterval(() => {
      if (running.size) dev.logverbose(`FFMPEG-TRACKER • ${running.size} active process(es) running`)
    }, 1000).unref()
  },

  /** Runs the transcoder to its end; fails with what it complained about. */
  createTrackedFfmpeg: (job: FfmpegJob) => runInTurn(() => transcode(job)),

  /** Reads what a media file says about itself. */
  async ffprobe(path: string): Promise<Probe> {
    const text = await probe(path, ['-of', 'json', '-show_format', '-show_streams', '-show_entries', TAGS])
    const { format = {}, streams = [] } = JSON.parse(text) as Partial<Probe>
    return { format, streams }
  },

  /** The moment at which the last packet of a media ends, in seconds; 0 when there is none. */
  lastMoment: (path: string) => latest(path, ['-show_entries', 'packet=pts_time,duration_time']),

  /** The size, such as `1280,720`, of each picture with which players may begin: a new size begins with one. */
  async sizes(path: string): Promise<string[]> {
    const whole = ['-select_streams', 'V:0', '-skip_frame', 'nokey', '-show_entries', 'frame=width,height']
    // to learn more about its other tracks, pictures of each would be made first
    const text = await probe(path, ['-nofind_stream_info', '-of', 'csv=p=0', ...whole], SHORT_MS)
    return text.match(/^\d+,\d+/gm) ?? []
  },

  /** The moment at which a film shows its last picture, in seconds. */
  lastPicture: (path: string) => latest(path, ['-select_streams', 'V:0', '-show_entries', 'packet=pts_time']),

  killAllProcesses() {
    if (running.size) {
      dev.logverbose(`FFMPEG-TRACKER • Killing ${running.size} process(es)...`)
      for (const child of running) child.kill('SIGKILL')
      running.clear()
      dev.logverbose('FFMPEG-TRACKER • All processes killed')
    }
    clearInterval(reportTimer)
    reportTimer = undefined
  },

  onExit() {
    dev.logverbose('FFMPEG-TRACKER • Handling process exit...')
    ending = true
    ffmpegTracker.killAllProcesses()
  },
}

async function transcode({ args, length, reportProgress, options }: FfmpegJob): Promise<void> {
  if (ending) throw new Error('The server is stopping')
  // Whoever sets one of them in the settings replaces both. Films have many threads, and the class waits for our only one:
  // they get what it leaves.
  const { priority = 10, timeout = 600 } = options ?? runtime.settings.ffmpeg_options
  const program = installed('ffmpeg')
  dev.logverbose(`Spawned Ffmpeg with command: \n${[program, ...COMMON_OPTIONS, ...args].join(' ')}`)
  const started = inMemory(MOST_KILOBYTES, program, [...COMMON_OPTIONS, '-max_alloc', PIECE_MADE, ...args])
  const child: ChildProcess = spawn(started.command, started.args, {
    stdio: ['ignore', 'pipe', 'pipe'],
    ...untilUnwanted(),
  })
  const ended = new Promise<number | null>((resolve, reject) => {
    child.on('error', (cause) => reject(new Error(`${program} can't be started`, { cause })))
    child.once('close', resolve)
  })
  let complaints = ''
  let late = false
  // where thousands of connections leave nothing to open, it has no output
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    complaints = (complaints + text).slice(-KEPT_OUTPUT)
  })
  const lines = child.stdout && createInterface(child.stdout)
  let done = 0
  lines?.on('line', (line) => {
    const [, microseconds = 0, seconds = 0] =
      /^out_time_us=(\d+)$|^frame:.* pts_time:([\d.]+)$/.exec(line) ?? []
    done = Math.max(done, Number(microseconds) / 1e6, Number(seconds))
    if (length && done > 0) reportProgress?.(Math.min(100, (done / length) * 100))
    // its source lasts longer than it says, and nobody knows how long
    if (length && done > 10 + 2 * length) expectToTake(Infinity)
  })
  const limit = setTimeout(() => {
    late = true
    child.kill('SIGKILL')
  }, timeout * 1000)
  // what it writes could fill the disk while others save their words
  const looking = setInterval(async () => {
    const reason = await demandRoom(dirname(args.at(-1)!), 0).then(() => '', codeOf)
    if (reason !== 'ENOSPC') return
    complaints += '\nNo space left on device'
    child.kill('SIGKILL')
  }, 500)
  if (child.pid) track(child, priority)
  try {
    const code = await ended
    if (late) throw new CodedError('took_too_long', `The conversion was stopped after ${timeout} seconds`)
    if (code !== 0 || UNFINISHED.test(complaints))
      throw failureIn(complaints, 'The conversion was interrupted')
    untrack(child, '')
  } catch (error) {
    untrack(child, ' after error')
    dev.error(`FFmpeg error: ${(error as Error).message}\nstderr: ${complaints}`)
    throw error
  } finally {
    clearTimeout(limit)
    clearInterval(looking)
  }
}

async function latest(path: string, ask: string[]): Promise<number> {
  const packets = await probe(path, ['-of', 'csv=p=0', ...ask])
  // a sound of 30 MB can have millions, and everybody would wait for seconds while all are read
  const last_begin = packets.lastIndexOf('\n', packets.length - 100_000) + 1
  let last = 0
  for (const packet of packets.slice(last_begin).split('\n')) {
    const [start, length] = packet.split(',').map(Number)
    last = Math.max(last, (start || 0) + (length || 0))
  }
  return last
}

async function probe(path: string, ask: string[], timeout_ms = 60_000): Promise<string> {
  const started = inMemory(MOST_KILOBYTES, installed('ffprobe'), [
    ...['-v', 'error', '-max_alloc', PIECE_READ, ...ask, ...mediaInput(path)],
  ])
  const look = () => runProcess({ ...started, timeout_ms, allow_non_zero_exit: true })
  const { stdout, stderr, code } = await runInTurn(look)
  if (code !== 0) throw failureIn(stderr, 'The media could not be read')
  return stdout
}

function track(child: ChildProcess, priority: number) {
  running.add(child)
  endWithUs(child)
  dev.logverbose(`FFMPEG-TRACKER • Added process to tracking (total: ${running.size})`)
  setPriorityOf(child, priority)
}

function untrack(child: ChildProcess, how: string) {
  if (!running.delete(child)) return
  dev.logverbose(`FFMPEG-TRACKER • Removed process from tracking${how} (total: ${running.size})`)
}

/** A film that lacks its end is none, though the transcoder counts it as made. */
const UNFINISHED = /^Error (writing trailer|closing file)/m

/** What people can do something about has a code. */
const known_complaints: [string, ErrorCode][] = [
  ['No space left on device', 'ENOSPC'],
  ['Disk quota exceeded', 'EDQUOT'],
  ['No such file or directory', 'media_is_missing'],
]

/** The last complaint, without the folders of this machine. */
function failureIn(complaints: string, otherwise: string): Error {
  const last = complaints.trim().split('\n').at(-1)!
  const message = last.replaceAll(/(?:[A-Za-z]:)?[/\\](?:[^/\\:'"]+[/\\])+/g, '') || otherwise
  const known = known_complaints.find(([text]) => complaints.includes(text))
  return known ? new CodedError(known[1], message) : new Error(message)
}

/** A packaged program may carry them beside its runtime. */
const folders = ['/usr/bin', '/usr/local/bin', '/opt/homebrew/bin', dirname(process.execPath)]

/** The search path is asked only on Windows, where programs have no usual place: anything may stand there. */
function installed(program: 'ffmpeg' | 'ffprobe'): string {
  if (process.platform !== 'win32')
    return folders.map((folder) => join(folder, program)).find(existsSync) ?? join(folders[0]!, program)
  const searched = (process.env.PATH ?? '').split(delimiter).map((folder) => folder.replaceAll('"', ''))
  const places = [dirname(process.execPath), ...searched.filter(isAbsolute)]
  return places.map((folder) => join(folder, `${program}.exe`)).find(existsSync) ?? `${program}.exe`
}
