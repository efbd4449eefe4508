import { isUtf8 } from 'node:buffer'
import { readFileSync } from 'node:fs'
import { setImmediate as nextRound, setTimeout as wait } from 'node:timers/promises'
import { reading } from './out-of-reach.ts'
import { patiently } from './patience.ts'
import { lineNow, queue } from './queues.ts'

const SLICE_MS = 20
const MOMENT_MS = 2
const waiting = queue<() => void>()
let is_moving = false
/** Milliseconds that pieces of work have taken from everybody's small steps, and when the last of them ended. */
let owed = 0
let ended = 0

/**
 * Lets others through once a slice of work is used up; called before each piece of work that keeps the one thread busy.
 * People take turns, piece by piece: whoever always has another one ready, or a thousand, holds up nobody.
 */
export const giveWay = () =>
  new Promise<void>((start) => {
    waiting.join(lineNow(), start)
    if (!is_moving) void moveOn()
  })

async function moveOn() {
  is_moving = true
  await undefined
  while (!waiting.isEmpty()) {
    owed = Math.max(0, owed - (performance.now() - ended))
    if (owed > SLICE_MS) {
      await rest(owed)
      owed = 0
    }
    const began = performance.now()
    const before = process.threadCpuUsage()
    while (!waiting.isEmpty() && performance.now() - began < SLICE_MS) {
      waiting.next()!()
      await undefined
    }
    // by then, all that has begun is done
    await nextRound()
    ended = performance.now()
    // what other programs and the makers of thumbnails kept from this thread is nobody's debt
    const { user, system } = process.threadCpuUsage(before)
    owed += (user + system) / 1000
  }
  is_moving = false
}

/**
 * A request takes a hundred small steps, from one file to the next. If a slice of work came before each, it would take
 * seconds: so the thread is theirs for as long as the work took, or until it has had nothing to do for a moment.
 */
async function rest(ms: number) {
  for (const end = performance.now() + ms; performance.now() < end;) {
    const before = performance.eventLoopUtilization()
    await wait(MOMENT_MS)
    if (performance.eventLoopUtilization(before).utilization < 0.1) break
  }
}

/**
 * Reads a small text at once: for hundreds of them that is far quicker than the thread pool, one by one. Whoever reads
 * hundreds gives way before each. Some are long after all, and `readFileSync` takes many times as long to decode those.
 */
export async function readSmallText(full_path: string): Promise<string> {
  return decode(await reading(() => patiently(() => readFileSync(full_path), ['EBUSY'])))
}

const windows = new TextDecoder('windows-1252')
/** By the bytes with which such texts begin. */
const wide = { fffe: new TextDecoder('utf-16le'), feff: new TextDecoder('utf-16be') }

/**
 * Spreadsheets and older editors on Windows don't write UTF-8: no accent would be left, and saving would make that last.
 * By chance, some of their letters side by side mean one in UTF-8, as the end of « café » does.
 */
export function decode(bytes: Buffer): string {
  const start = bytes.toString('hex', 0, 2)
  if (start === 'fffe' || start === 'feff') return wide[start].decode(bytes)
  const text = bytes.toString()
  if (isUtf8(bytes)) return text
  let letters = 0
  for (let place = 0; place < text.length; place++) {
    const code = text.charCodeAt(place)
    if (code > 127) letters += code === 0xfffd ? -1 : 1
  }
  return letters < 0 ? windows.decode(bytes) : text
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
        // what takes no time takes some a hundred thousand times
        if (place % 1000 === 999) await giveWay()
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
