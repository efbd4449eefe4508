import { AsyncLocalStorage } from 'node:async_hooks'
import { limited, lineNow } from '../store/disk/queues.ts'
import { demandWanted, endingWith } from './aside.ts'

/** Nearly all that a class makes is done by then, also on a slow laptop. */
const SHORT_MS = 120_000

/** Seconds: what takes longer than the first never gets the last place, and beyond the second not the one before it. */
const LONG = [30, 600]

type InPlace = <Made>(job: () => Promise<Made>) => Promise<Made>

/** A job that has the places of its kind, until it turns out to take longer than those may. */
const current = new AsyncLocalStorage<{ kind: number; end?: AbortController; runInPlace?: InPlace }>()

/**
 * Tells how many seconds a job takes at least, as soon as that is known. A long one ends before its next heavy part, and
 * goes on when there is a place for such.
 */
export function expectToTake(seconds: number) {
  const kind = LONG.filter((most) => seconds > most).length
  const job = current.getStore()
  if (job && kind > job.kind) job.end?.abort(kind)
}

/** Does a heavy part of the current job. The longest jobs take a place for each, and let others in between. */
export const runInTurn: InPlace = async (run) => {
  demandWanted()
  const job = current.getStore()
  return job?.runInPlace ? job.runInPlace(run) : run()
}

/**
 * At most so many jobs run at once, people take turns, and no short job waits for long ones, however many somebody wants,
 * under whatever names. Of some work nobody can say how long it takes: while others wait and all places are held by such,
 * the last that began gives way, once, and begins anew when it is its turn again.
 */
export function turns(places: number) {
  /** For all jobs, for long ones, and for the longest. */
  const kinds = [0, 1, 2].map((fewer) => limited(places - fewer))
  /** Short ones, by who wants them, and since when they have had their place. */
  const may_give_way = new Map<{ person?: string }, { end: AbortController; began: number }>()
  /** Those that did, until they are done: some people want a hundred such. */
  const gave_way = new Set<{ person?: string }>()
  setInterval(() => {
    const [wish, job] = [...may_give_way].at(-1) ?? []
    if (!wish || !job || !kinds[0]!.isWaitedFor()) return
    const wants_long = wish.person && [...gave_way].some(({ person }) => person === wish.person)
    if (Date.now() - job.began <= (wants_long ? LONG[0]! * 1000 : SHORT_MS)) return
    gave_way.add(wish)
    job.end.abort(1)
  }, 1000).unref()
  /** The longest hold memory and files also while others have their place: some are under way, one of a person. */
  const longest = limited(10, 1)

  return <Made>(make: () => Promise<Made>, onWait?: () => void): Promise<Made> => {
    const wish = { person: lineNow()[1] }
    const inPlace = <Part>(kind: number, job: () => Promise<Part>): Promise<Part> =>
      kinds[kind]!(kind > 0 ? () => inPlace(kind - 1, job) : job, onWait)

    async function makeAs(kind: number): Promise<Made> {
      if (kind === LONG.length) {
        const runInPlace: InPlace = (run) => inPlace(kind, run)
        return longest(() => current.run({ kind, runInPlace }, make), onWait)
      }
      const end = new AbortController()
      function begin() {
        if (kind === 0) may_give_way.set(wish, { end, began: Date.now() })
        const made = current.run({ kind, end }, () => endingWith(end.signal, make))
        return made.finally(() => may_give_way.delete(wish))
      }
      try {
        return await inPlace(kind, begin)
      } catch (error) {
        if (!end.signal.aborted) throw error
        return makeAs(end.signal.reason)
      }
    }
    return makeAs(0).finally(() => gave_way.delete(wish))
  }
}
