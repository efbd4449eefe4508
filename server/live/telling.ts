import { setTimeout as wait } from 'node:timers/promises'
import { LRUCache } from 'lru-cache'
import { lineNow, takeTurns } from '../store/disk/queues.ts'

/** Bytes a millisecond. A school's line carries several times as much. */
const pace = 1000
/** Milliseconds of that which hold up nobody. */
const free = 5000
const longest_wait = 45_000

/** When what each person has changed will have reached all who hear of it. */
const told_at = new LRUCache<string, number>({ max: 10_000 })

export function noteTold(bytes: number) {
  const [, person] = lineNow()
  if (!person) return
  const now = performance.now()
  const next = Math.max(now, told_at.get(person) ?? 0) + bytes / pace
  told_at.set(person, Math.min(next, now + free + longest_wait))
}

/**
 * Whoever changes without a pause what hundreds of windows show waits before the next change: it would fill a school's line,
 * and all else would be heard too late. Those that come at once pass one by one, a long one once it has been `answered`.
 */
export const untilTold = (person: string, answered?: Promise<void>) =>
  new Promise<void>((pass) => {
    void takeTurns(`telling for ${person}`, async () => {
      await wait(Math.max(10, (told_at.get(person) ?? 0) - performance.now() - free))
      pass()
      if (answered) await Promise.race([answered, wait(1000)])
    })
  })
