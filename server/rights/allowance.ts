import { LRUCache } from 'lru-cache'

/** So many at once for each household, and then one more in each pause, in milliseconds. */
export function allowance({ free, pause }: { free: number; pause: number }) {
  /** When each would have all of them again. */
  const full_at = new LRUCache<string, number>({ max: 10_000 })
  return {
    /** Takes one, if any is left. */
    take(whom: string): boolean {
      const now = Math.floor(performance.now())
      const next = Math.max(now, full_at.get(whom) ?? 0) + pause
      if (next > now + free * pause) return false
      full_at.set(whom, next)
      return true
    },
    giveBack: (whom: string) => full_at.set(whom, (full_at.get(whom) ?? 0) - pause),
  }
}
