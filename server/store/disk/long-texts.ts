import { AsyncLocalStorage } from 'node:async_hooks'
import { limited, lineNow } from './queues.ts'

const under_way = new AsyncLocalStorage<{
  household: string
  bytes: number
  over: Promise<void>
  place?: Promise<void>
}>()
/**
 * Each may hold 16 MB in several forms, and is work for the one thread: more at once would end no sooner, and everybody's
 * small steps would wait for a piece of each.
 */
const places = limited(2, 1)

/**
 * Writes out an answer that may hold long texts. From however many addresses they are asked for, they take turns, once
 * `placeForLong` is asked for; what is short waits for none of them.
 */
export async function withLongTexts<Result>(work: () => Promise<Result>): Promise<Result> {
  const { promise: over, resolve: leave } = Promise.withResolvers<void>()
  const [household] = lineNow()
  const answer = { household, bytes: 0, over }
  try {
    return await under_way.run(answer, work)
  } finally {
    count(household, -answer.bytes)
    leave()
  }
}

/** Bytes. Together, more than a class ever has in one place. */
const LONG = 1_000_000

/**
 * The same of all answers to a household. Somebody there may have a thousand accounts: the more they make beyond it, the
 * shorter are those that don't wait. A class goes on opening its projects beside hundreds.
 */
const MOST = 100_000_000
const together = new Map<string, number>()

function count(household: string, more: number): number {
  const bytes = (together.get(household) ?? 0) + more
  if (bytes) together.set(household, bytes)
  else together.delete(household)
  return bytes
}

/**
 * To be awaited before long texts, or many records, are read: with how much that makes so far, as often as one likes, but
 * never in a turn that others with a place may want.
 */
export async function placeForLong(bytes: number) {
  const work = under_way.getStore()
  if (!work) return
  const more = Math.max(0, Math.min(bytes, LONG) - work.bytes)
  work.bytes += more
  if (bytes <= LONG * Math.min(1, MOST / count(work.household, more))) return
  work.place ??= new Promise((begin) => {
    void places(() => {
      begin()
      return work.over
    })
  })
  await work.place
}
