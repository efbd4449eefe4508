import { flushCompileCache } from 'node:module'
import { Worker } from 'node:worker_threads'
import { draw, type Drawing } from './draw.ts'
import { look } from './look.ts'

/** The most that a picture may take. */
export interface Limits {
  seconds: number
  bytes: number
}

/** The path of a picture to look at, or a picture to draw. */
export interface Job {
  picture: string | Drawing
  limits: Limits
}

/**
 * A few bytes can ask for days of work, and for all that the machine has. Only a signal ends a process in the midst of
 * that. What counts is its own work, not that of a slow disk or of other programs.
 */
function watch({ seconds, bytes }: Limits) {
  const before = process.cpuUsage()
  return setInterval(() => {
    const { user, system } = process.cpuUsage(before)
    if (process.memoryUsage.rss() > bytes || user + system > seconds * 1e6)
      process.kill(process.pid, 'SIGKILL')
  }, 20)
}

// a signal leaves no time to keep it, and the next process starts in two thirds of the time
flushCompileCache()

process.on('message', async ({ picture, limits }: Job) => {
  const watching = watch(limits)
  const is_look = typeof picture === 'string'
  // decoding a phone's photo keeps this thread from watching
  if (!is_look) new Worker(`(${watch})(${JSON.stringify(limits)})`, { eval: true }).unref()
  const answer = await (is_look ? look(picture) : draw(picture)).then(
    (seen) => ({ seen }),
    ({ message, code }) => ({ failure: { message, code } }),
  )
  clearInterval(watching)
  process.send!(answer)
})
