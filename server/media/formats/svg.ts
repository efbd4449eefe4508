import { fork } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import type { ResizeOptions } from 'sharp'
import { CodedError } from '#common/errors.ts'
import { endWithUs } from '../../exit-handler.ts'
import { limited } from '../limited.ts'

export interface Drawing {
  source: string
  size: ResizeOptions
}

const PATIENCE_MS = 15_000
const drawing = limited(2)
const program = fileURLToPath(new URL('./svg-process.ts', import.meta.url))

/**
 * Draws an SVG into a picture of the given size. A few lines of it can ask for days of work, which nothing but the end
 * of a process stops: so each has one of its own, and some seconds.
 */
export const drawSvg = (task: Drawing) => drawing(() => inProcess(task))

function inProcess(task: Drawing): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const child = fork(program, { execArgv: [], serialization: 'advanced', stdio: 'ignore' })
    const stopIn = (ms: number) => setTimeout(() => child.kill('SIGKILL'), ms)
    let limit = stopIn(4 * PATIENCE_MS)
    endWithUs(child)
    child.on('message', (word: 'ready' | Uint8Array) => {
      if (word !== 'ready') return resolve(Buffer.from(word))
      // A busy machine takes a while to start a process, which is no fault of the drawing.
      clearTimeout(limit)
      limit = stopIn(PATIENCE_MS)
      child.send(task)
    })
    child.once('error', reject)
    child.once('exit', () => {
      clearTimeout(limit)
      reject(new CodedError('drawing_failed', 'The drawing could not be shown'))
    })
  })
}
