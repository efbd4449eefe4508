import { flushCompileCache } from 'node:module'
import { Worker } from 'node:worker_threads'
import { draw, type Drawing } from './draw.ts'
import { look } from './look.ts'

/** The most that a picture may take. */
export interface Limits {
  seconds: number
  bytes: number
}

export interface Job {
  /** The path of a picture to look at, or a picture to draw. */
  picture: string | Drawing
  limits: Limits
  /** Whether the process is as good as new afterwards. */
  is_light: boolean
}

/**
 * A few bytes can ask for days of work, and for all that the machine has. Only a signal ends a process in the midst of
 * that. What counts is its own work, not that of a slow disk or of other programs.
 */
function watch() {
  let watching: NodeJS.Timeout | undefined
  process.getBuiltinModule('node:worker_threads').parentPort!.on('message', (limits?: Limits) => {
    clearInterval(watching)
    if (!limits) return
    const before = process.cpuUsage()
    watching = setInterval(() => {
      const { user, system } = process.cpuUsage(before)
      if (process.memoryUsage.rss() > limits.bytes || user + system > limits.seconds * 1e6)
        process.kill(process.pid, 'SIGKILL')
    }, 20)
  })
}
// decoding a phone's photo keeps this thread from watching
const watcher = new Worker(`(${watch})()`, { eval: true })
watcher.unref()

// a signal leaves no time to keep it, and the next process starts in two thirds of the time
flushCompileCache()

// nobody waits any more, and only some systems end us with the server
process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'))

process.on('message', async ({ picture, limits }: Job) => {
  watcher.postMessage(limits)
  const answer = await (typeof picture === 'string' ? look(picture) : draw(picture)).then(
    (seen) => ({ seen }),
    ({ message, code }) => ({ failure: { message, code } }),
  )
  watcher.postMessage(undefined)
  process.send!(answer)
})
