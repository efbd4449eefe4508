import { Worker } from 'node:worker_threads'
import { draw } from './draw.ts'

/** The most that a picture may take. */
export interface Limits {
  seconds: number
  bytes: number
}

/**
 * A few bytes can ask for days of work, and for all that the machine has. Only a signal ends a process in the midst of
 * that.
 */
function watch({ seconds, bytes }: Limits) {
  const takesTooMuch = () => process.memoryUsage.rss() > bytes || process.cpuUsage().user > seconds * 1e6
  setInterval(() => takesTooMuch() && process.kill(process.pid, 'SIGKILL'), 20)
}
new Worker(`(${watch})(${process.argv[3]})`, { eval: true }).unref()

draw(JSON.parse(process.argv[2]!)).catch(({ message }) => {
  process.stdout.write(message)
  process.exitCode = 1
})
