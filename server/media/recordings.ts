import { open, stat } from 'node:fs/promises'
import { dev } from '../log/dev-log.ts'
import { runtime } from '../runtime.ts'
import { flush } from '../store/disk/aside.ts'
import { limited } from '../store/disk/queues.ts'
import { writeAside } from './aside.ts'
import { ffmpegTracker, mediaInput, type FfmpegJob } from './ffmpeg-tracker.ts'
import { evenQuality, examineFilm, filmInput, fitInto, FRAME_RATE, h264, MP4 } from './videos.ts'

/** Two films at once keep a disk as busy as thirty. Whoever sends one after the other leaves a place to others. */
const indexing = limited(2)
/** One film fills all cores. */
const writingAnew = limited(1)

/** Who sends a film waits for it, and many a line breaks off an answer that takes longer than a minute. */
const LONGEST_MS = 45_000

/** Bytes a second: slow disks copy more. A film of 5 MB can take a minute to open, while others wait with theirs. */
const SLOWEST = 10_000_000

/**
 * Gives a film or sound that a browser wrote piece by piece one index, from which every player knows its length and
 * finds each moment. Picture and sound are copied as they are. Whatever fails, all stays as it was recorded.
 */
export async function indexRecording(full_path: string) {
  try {
    // one that takes long to tell is taken for steady, as nearly all are
    const sizes = await soon(indexing, () => ffmpegTracker.sizes(full_path).catch(() => []))
    const is_steady = new Set(sizes).size < 2
    // The tablet was turned, or a shared window resized.
    if (!is_steady && (await writtenAnew(full_path, sizes))) return
    // Old iPads play only films that name their size once. Their usual name, which the `0` stands for, says that they do.
    const input = mediaInput(full_path, is_steady ? ['-tag:v', '0'] : [])
    const args = [...input, '-map', '0', '-c', 'copy', ...MP4]
    const timeout = 5 + (await stat(full_path)).size / SLOWEST
    // behind the films that a class makes, its start alone would take longer
    const options = { priority: 0, timeout }
    await soon(indexing, () => write(full_path, { args, options }))
  } catch (error) {
    dev.error('A film stays as it was recorded:', error)
  }
}

/** Does something in its turn, which is given up when it doesn't come in time. */
async function soon<Result>(inTurn: ReturnType<typeof limited>, work: () => Promise<Result>) {
  const late = AbortSignal.timeout(LONGEST_MS)
  let has_begun = false
  const begin = async () => {
    late.throwIfAborted()
    has_begun = true
    return work()
  }
  const done = inTurn(begin)
  const given_up = new Promise<never>((_, reject) =>
    late.addEventListener('abort', () => has_begun || reject(late.reason)),
  )
  return Promise.race([done, given_up])
}

/** Gives a film the one size that it has in its middle. One that takes too long keeps its sizes: newer browsers play them. */
async function writtenAnew(film: string, sizes: string[]): Promise<boolean> {
  const [width = 0, height = 0] = sizes[sizes.length >> 1]!.split(',').map(Number)
  try {
    const { colours } = await examineFilm(film)
    const filters = [
      ...fitInto(width, height),
      ...colours,
      `fps=${FRAME_RATE}:start_time=0`,
      'format=yuv420p',
    ]
    const encoder = [...h264({ width, height }), ...evenQuality(4000), '-preset', 'veryfast']
    const args = [...filmInput(film), '-vf', filters.join(), ...encoder, '-c:a', 'copy', ...MP4]
    const options = { ...runtime.settings.ffmpeg_options, timeout: LONGEST_MS / 1000 }
    await soon(writingAnew, () => write(film, { args, options }))
    return true
  } catch (error) {
    dev.error('A film keeps its sizes:', error)
    return false
  }
}

/** A file may name the same second a million times over: one of half a megabyte became ten gigabytes. */
const mostBytes = async (film: string) => 4 * (await stat(film)).size + 10_000_000

const write = (film: string, { args, ...job }: FfmpegJob) =>
  writeAside(film, async (aside) => {
    const most = await mostBytes(film)
    await ffmpegTracker.createTrackedFfmpeg({ args: [...args, '-fs', `${most}`, aside], ...job })
    if ((await stat(aside)).size >= most) throw new Error('It would grow far beyond its size')
    const file = await open(aside, 'r+')
    await flush(file).finally(() => file.close())
  })
