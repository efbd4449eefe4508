import { Worker } from 'node:worker_threads'
import { draw } from './draw.ts'

/**
 * The largest photos of phones take 2 GB and some seconds, while a few bytes can ask for all that the machine has. Only
 * a signal ends a process in the midst of that.
 */
function watch() {
  const takesTooMuch = () => process.memoryUsage.rss() > 2.5e9 || process.cpuUsage().user > 30e6
  setInterval(() => takesTooMuch() && process.kill(process.pid, 'SIGKILL'), 20)
}
new Worker(`(${watch})()`, { eval: true }).unref()

draw(JSON.parse(process.argv[2]!)).catch(({ message }) => {
  process.stderr.write(message)
  process.exitCode = 1
})
