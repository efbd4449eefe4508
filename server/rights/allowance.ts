import { LRUCache } from 'lru-cache'

/** So much at once for each household or window, and then one more in each pause, in milliseconds. */
export function allowance({ free, pause }: { free: number; pause: number }) {
  /** When each would have all of it again. */
  const full_at = new LRUCache<string, number>({ max: 10_000 })
  return {
    /** Takes as much, if it is left. */
    take(whom: string, amount = 1): boolean {
      const now = Math.floor(performance.now())
      const next = Math.max(now, full_at.get(whom) ?? 0) + amount * pause
      if (next > now + free * pause) return false
      full_at.set(whom, next)
      return true
    },
    /** Whether it has taken anything lately, be it nothing at all. */
    knows: (whom: string) => full_at.has(whom),
    giveBack: (whom: string, amount = 1) => full_at.set(whom, (full_at.get(whom) ?? 0) - amount * pause),
  }
}
