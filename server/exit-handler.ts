import type { ChildProcess } from 'node:child_process'
import { dev } from './log/dev-log.ts'
import { journal } from './log/journal.ts'

const steps: { name: string; stop: () => unknown }[] = []
const children = new Set<ChildProcess>()
let cleanup: Promise<void> | undefined

/** Registers what must be done before the process ends, in the order of the calls. */
export function beforeExit(name: string, stop: () => unknown) {
  steps.push({ name, stop })
}

/** Ends a child process with this one, also after a crash. */
export function endWithUs(child: ChildProcess) {
  children.add(child)
  child.once('exit', () => children.delete(child))
}

process.once('exit', () => {
  for (const child of children) child.kill('SIGKILL')
})

/** What fails from then on may only have been interrupted. */
export const isEnding = () => cleanup !== undefined

/** Runs the steps once; later callers wait for the same run. */
export function runExitCleanup(): Promise<void> {
  cleanup ??= (async () => {
    dev.log('Running exit cleanup...')
    for (const { name, stop } of steps) {
      try {
        await stop()
      } catch (error) {
        dev.error(`Error during ${name}:`, error)
      }
    }
    dev.log('Exit cleanup completed')
  })()
  return cleanup
}

/** Makes signals stop the server properly; a second one ends it at once. */
export function init() {
  let signalled = false
  const onSignal = () => {
    // Ctrl+C reaches the start script too, whose request may come first: that makes no second signal
    if (signalled) process.exit(0)
    signalled = true
    stopProcess()
  }
  process.on('SIGINT', onSignal)
  process.on('SIGTERM', onSignal)
  // the console was closed
  process.on('SIGHUP', onSignal)
  // the start script asks for a stop, or is gone itself
  const onRequest = () => stopProcess()
  process.on('message', onRequest)
  process.on('disconnect', onRequest)
}

let stopping: Promise<void> | undefined

/** Ends the process properly. With `again`, the start script starts the program anew. */
export function stopProcess({ again = false } = {}) {
  stopping ??= stop(again)
}

async function stop(again: boolean) {
  await runExitCleanup()
  journal.close()
  // not every system has passed it on when the process ends
  if (again && process.send) await new Promise((passed) => process.send!({ again: true }, passed))
  process.exit(0)
}
