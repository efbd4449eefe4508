/** What a page's address asks for: `3` is the third, `2-4` are three, nothing is all of them. */
export function shownRange<T>(items: readonly T[], asked: unknown): readonly T[] {
  if (!asked) return items
  const [first, last = first] = String(asked).split('-').map(Number) as [number, number?]
  return items.filter((_item, place) => place + 1 >= first && place + 1 <= last!)
}
