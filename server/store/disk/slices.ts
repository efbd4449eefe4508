import { readFileSync } from 'node:fs'
import { setImmediate as nextRound } from 'node:timers/promises'
import { reading } from './out-of-reach.ts'
import { patiently } from './patience.ts'

const SLICE_MS = 20
let slice_ends = 0
let line = Promise.resolve()

/**
 * Lets waiting requests through once a slice of work is used up; called before each small piece of a long job. Jobs take
 * turns, piece by piece: whoever always has another one ready holds up nobody.
 */
export const giveWay = (): Promise<void> => (line = line.then(nextSlice))

async function nextSlice() {
  if (performance.now() < slice_ends) return
  await nextRound()
  slice_ends = performance.now() + SLICE_MS
}

/**
 * Reads a small text at once: for hundreds of them that is far quicker than the thread pool, one by one. Whoever reads
 * hundreds gives way before each.
 */
export async function readSmallText(full_path: string): Promise<string> {
  return reading(() => patiently(() => readFileSync(full_path, 'utf8'), ['EBUSY']))
}

/**
 * Works on a few items side by side and answers in their order. After a failure no further item is begun, and the
 * caller learns of it once nothing is under way any more.
 */
export async function sideBySide<Item, Result>(
  items: Item[],
  work: (item: Item) => Promise<Result>,
  at_once = 8,
): Promise<Result[]> {
  const results = new Array<Result>(items.length)
  let next = 0
  const workThrough = async () => {
    try {
      while (next < items.length) {
        const place = next++
        results[place] = await work(items[place]!)
      }
    } finally {
      next = items.length
    }
  }
  const workers = Array.from({ length: Math.min(at_once, items.length) }, workThrough)
  await Promise.allSettled(workers)
  await Promise.all(workers)
  return results
}
