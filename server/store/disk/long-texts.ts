import { AsyncLocalStorage } from 'node:async_hooks'
import { limited } from './queues.ts'

const under_way = new AsyncLocalStorage<{
  places: typeof leaving
  over: Promise<void>
  place?: Promise<void>
}>()
/**
 * Each may hold 16 MB in several forms, and is work for the one thread: more at once would end no sooner, and everybody's
 * small steps would wait for a piece of each.
 */
const leaving = limited(2, 1)
/** These hold 4 MB at most. Nobody's words wait until a hundred others have read theirs. */
export const arriving = limited(5, 2)

/**
 * Does what may hold long texts in memory: those that arrive, and answers that are written out. From however many addresses
 * they come, they take turns, once `placeForLong` is asked for; what is short waits for none of them.
 */
export async function withLongTexts<Result>(work: () => Promise<Result>, places = leaving): Promise<Result> {
  // who waited for a second place while holding one could wait for ever
  if (under_way.getStore()?.place) return work()
  const { promise: over, resolve: leave } = Promise.withResolvers<void>()
  try {
    return await under_way.run({ places, over }, work)
  } finally {
    leave()
  }
}

/** Bytes. Together, more than a class ever has in one place. */
const LONG = 1_000_000

/**
 * To be awaited before long texts, or many records, are read: with how much that makes so far, as often as one likes, but
 * never in a turn that others with a place may want.
 */
export async function placeForLong(bytes = Infinity) {
  const work = under_way.getStore()
  if (!work || bytes <= LONG) return
  work.place ??= new Promise((begin) => {
    void work.places(() => {
      begin()
      return work.over
    })
  })
  await work.place
}
