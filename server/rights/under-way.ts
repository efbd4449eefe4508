/** A household, and a person, a window or a place that it uses. */
type Whose = readonly [household: string, own: string]

/**
 * Counts what goes on for somebody, since hundreds of thousands would fill the memory. A household that has `most` begins
 * nothing more, except for those in it who have `few`.
 */
export function underWay(most: number, few: number) {
  const counts = new Map<string, number>()
  const change = (name: string, by: number) => {
    const count = (counts.get(name) ?? 0) + by
    if (count) counts.set(name, count)
    else counts.delete(name)
  }
  return {
    isTooMuch: ([household, own]: Whose) =>
      (counts.get(household) ?? 0) >= most && (counts.get(own) ?? 0) >= few,
    /** What takes the room of many counts as many for the household: nobody has fewer of their own for it. */
    async count<Result>([household, own]: Whose, work: Promise<Result>, room = 1): Promise<Result> {
      change(household, room)
      change(own, 1)
      try {
        return await work
      } finally {
        change(household, -room)
        change(own, -1)
      }
    },
  }
}
