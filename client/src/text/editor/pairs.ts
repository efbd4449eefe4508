/** Of each item of a list, the place of the one in the next list that it has become. */
export type Pairs = (number | undefined)[]
type Place = readonly [former: number, next: number]

export interface Likeness<Item> {
  /** The same for items that are the same. */
  keyOf: (item: Item) => string
  /** How much speaks for it that one has become the other; nothing where they are not alike. */
  compare: (one: Item, other: Item) => number
}

/** What would take longer than a blink to compare counts as new. */
const most_compared = 100_000

/**
 * Finds in the next list what has become of each item of the former one. Whatever stands once in both, unchanged and in
 * the same order, divides them into short ones, in which those belong together that are most alike.
 */
export function pair<Item>(former: Item[], next: Item[], { keyOf, compare }: Likeness<Item>): Pairs {
  const [keys, next_keys] = [former.map(keyOf), next.map(keyOf)]
  const pairs: Pairs = former.map(() => undefined)
  let [from, next_from] = [0, 0]
  for (const [to, next_to] of [...landmarks(keys, next_keys), [former.length, next.length] as const]) {
    while (from < to && next_from < next_to && keys[from] === next_keys[next_from])
      pairs[from++] = next_from++
    let [end, next_end] = [to, next_to]
    while (end > from && next_end > next_from && keys[end - 1] === next_keys[next_end - 1])
      pairs[--end] = --next_end
    for (const [n, m] of mostAlike(former.slice(from, end), next.slice(next_from, next_end), compare))
      pairs[from + n] = next_from + m
    if (to < former.length) pairs[to] = next_to
    ;[from, next_from] = [to + 1, next_to + 1]
  }
  return pairs
}

/** The longest row of items that stand once in each list. */
function landmarks(keys: string[], next_keys: string[]): Place[] {
  const next_places = placesIn(next_keys)
  interface Row {
    last: Place
    before?: Row
  }
  /** Of each length the one that ends first. */
  const rows: Row[] = []
  for (const [key, n] of placesIn(keys)) {
    const next_n = next_places.get(key) ?? -1
    if (n < 0 || next_n < 0) continue
    const longer = rows.findIndex(({ last }) => last[1] > next_n)
    const length = longer < 0 ? rows.length : longer
    rows[length] = { last: [n, next_n], before: rows[length - 1] }
  }
  const longest: Place[] = []
  for (let row = rows.at(-1); row; row = row.before) longest.push(row.last)
  return longest.reverse()
}

/** Of each key its place, or -1 where it comes again. */
function placesIn(keys: string[]) {
  const places = new Map<string, number>()
  for (const [n, key] of keys.entries()) places.set(key, places.has(key) ? -1 : n)
  return places
}

function mostAlike<Item>(former: Item[], next: Item[], compare: Likeness<Item>['compare']): Place[] {
  if (former.length * next.length > most_compared) return []
  const width = next.length + 1
  /** How well the rest of both lists can be paired, from each two places on. */
  const best = new Float64Array(width * (former.length + 1))
  for (let n = former.length - 1; n >= 0; n--)
    for (let m = next.length - 1; m >= 0; m--) {
      const here = n * width + m
      const likeness = compare(former[n]!, next[m]!)
      const together = likeness && likeness + best[here + width + 1]!
      best[here] = Math.max(best[here + width]!, best[here + 1]!, together)
    }
  const places: Place[] = []
  for (let n = 0, m = 0; n < former.length && m < next.length;) {
    const here = n * width + m
    if (best[here] === best[here + width]) n++
    else if (best[here] === best[here + 1]) m++
    else places.push([n++, m++])
  }
  return places
}
