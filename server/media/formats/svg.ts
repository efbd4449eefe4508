import { fork } from 'node:child_process'
import { createReadStream } from 'node:fs'
import { buffer } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { Parser } from 'htmlparser2'
import type { ResizeOptions } from 'sharp'
import { CodedError } from '#common/errors.ts'
import { endWithUs } from '../../exit-handler.ts'
import { limited } from '../../store/disk/queues.ts'
import { untilUnwanted } from '../aside.ts'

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
    const child = fork(program, {
      execArgv: [],
      serialization: 'advanced',
      stdio: 'ignore',
      ...untilUnwanted(),
    })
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
    // also of a child that was ended in the moment when it was ready
    child.on('error', reject)
    child.once('exit', () => {
      clearTimeout(limit)
      reject(new CodedError('drawing_failed', 'The drawing could not be shown'))
    })
  })
}

const pixels_in: Record<string, number> = { pt: 1, pc: 12, in: 72, cm: 72 / 2.54, mm: 72 / 25.4 }

/** A length in pixels; nothing for one that depends on the page around the drawing. */
function pixelsOf(length = ''): number | undefined {
  const [, number, unit = 'px'] = /^([\d.]+(?:e\d+)?)\s*([a-z]+)?$/i.exec(length.trim()) ?? []
  return Number(number) * (pixels_in[unit] ?? 1) || undefined
}

/**
 * The size that an SVG gives itself, or else the one that browsers give it; nothing when the file is none. Nobody
 * measures it: to do so would take as long as to draw it.
 */
export async function sizeOfSvg(source: string): Promise<{ width: number; height: number } | undefined> {
  const beginning = await buffer(createReadStream(source, { end: 65_535 }))
  // Most files are photos, whose bytes take long to decode as UTF-8.
  if (!/^(\xEF\xBB\xBF)?\s*</.test(beginning.toString('latin1'))) return undefined
  let outermost: { name: string; attributes: Record<string, string> } | undefined
  const parser = new Parser(
    {
      onopentag(name, attributes) {
        outermost ??= { name, attributes }
        // thousands of others may follow, each in the one before
        parser.pause()
      },
    },
    { xmlMode: true },
  )
  parser.end(beginning.toString())
  if (!outermost || !/(^|:)svg$/.test(outermost.name)) return undefined

  const { attributes } = outermost
  const box = (attributes.viewBox ?? '').trim().split(/[\s,]+/)
  const [across, down] = [Number(box[2]) || 300, Number(box[3]) || 150]
  const [width, height] = [pixelsOf(attributes.width), pixelsOf(attributes.height)]
  return {
    width: Math.ceil(width ?? (height ? (height * across) / down : across)),
    height: Math.ceil(height ?? (width ? (width * down) / across : down)),
  }
}
