import { Worker } from 'node:worker_threads'
import { limited } from '../../store/disk/queues.ts'

export interface Pixels {
  width: number
  height: number
  /** Red, green, blue and alpha, eight bits each. */
  data: Uint8ClampedArray
}

/** Each takes some 200 MB. */
const decoding = limited(2)

/** Decodes a phone's HEIC photo, already upright. It takes over a second, so it has a thread of its own. */
export const decodeHeic = (full_path: string) => decoding(() => inWorker(full_path))

function inWorker(full_path: string): Promise<Pixels> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(new URL('./heic-worker.ts', import.meta.url), { workerData: full_path })
    worker.once('message', resolve)
    worker.on('error', reject)
    worker.once('exit', () => reject(new Error('The HEIC photo could not be decoded')))
  })
}
