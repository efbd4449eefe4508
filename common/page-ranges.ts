/** Counted from 1, both included. */
export type PageRange = [first: number, last: number]

/** Reads pages as people write them, such as `3`, `2-5` or `2-6, 9, 12-16`; nothing when it is something else. */
export function readPageRanges(text: string): PageRange[] | undefined {
  const ranges = text.split(',').map((part): PageRange | undefined => {
    const [, first, last = first] = /^\s*([1-9]\d*)\s*(?:-\s*([1-9]\d*)\s*)?$/.exec(part) ?? []
    return Number(last) >= Number(first) ? [Number(first), Number(last)] : undefined
  })
  return ranges.every((range) => range !== undefined) ? ranges : undefined
}
