import { limited } from '../store/disk/queues.ts'
import { endingWith } from './aside.ts'

/** Nearly all that a class makes is done by then, also on a slow laptop. */
const SHORT_MS = 120_000

/**
 * For work of which nobody can say beforehand how long it takes: at most so many jobs run at once, and people take
 * turns. While somebody waits and all places are held by long ones, the last that began gives way, once, and begins anew
 * when it is its turn again: so nobody waits for hours, however many long ones somebody wants, under whatever names.
 */
export function turns(places: number) {
  const any = limited(places)
  /** Who gave way need not do so again. One place is never theirs. */
  const again = limited(places - 1)
  const may_give_way = new Set<AbortController>()

  return async <Made>(make: () => Promise<Made>, onWait?: () => void): Promise<Made> => {
    const end = new AbortController()
    async function makeUnlessLong() {
      const began = Date.now()
      may_give_way.add(end)
      const look = setInterval(() => {
        const is_last = [...may_give_way].at(-1) === end
        if (is_last && any.isWaitedFor() && Date.now() - began > SHORT_MS) end.abort()
      }, 1000)
      return endingWith(end.signal, make).finally(() => {
        clearInterval(look)
        may_give_way.delete(end)
      })
    }
    try {
      return await any(makeUnlessLong, onWait)
    } catch (error) {
      if (!end.signal.aborted) throw error
      return again(() => any(make, onWait), onWait)
    }
  }
}
