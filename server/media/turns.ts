import { limited, type Wait } from '../store/disk/queues.ts'
import { demandWanted, endingWith, untilUnwanted } from './aside.ts'

const SHORT_MS = 20_000

/**
 * For work of which nobody can say beforehand how long it takes: at most so many jobs run at once. The last place is
 * held for some seconds alone. A short job is done by then, and a long one waits for another place and begins anew: so
 * nobody waits for hours, however many long ones somebody wants, under whatever names.
 */
export function turns(places: number) {
  const any = limited(places)
  const long = limited(places - 1)

  return async <Made>(make: () => Promise<Made>, wait?: Wait): Promise<Made> => {
    let is_late = false
    async function makeShort() {
      demandWanted()
      const end = new AbortController()
      const timer = setTimeout(() => {
        is_late = true
        end.abort()
      }, SHORT_MS)
      untilUnwanted().signal?.addEventListener('abort', () => end.abort())
      return endingWith(end.signal, make).finally(() => clearTimeout(timer))
    }
    try {
      return await any(() => (long.hasPlace() ? long(make) : makeShort()), wait)
    } catch (error) {
      if (!is_late) throw error
      return long(() => any(make, wait), wait)
    }
  }
}
