import type { Fields } from './records.ts'

/**
 * Short marks of what fields hold. A client sends them along with a change, so that the server refuses a change made
 * from a state that somebody else has replaced since.
 */
export function markFields(fields: Fields): string {
  const marks = Object.entries(fields).map(([name, value]) => [name, markOf(value)] as [string, string])
  return new URLSearchParams(marks).toString()
}

export function areUnchanged(marks: string, stored: Fields): boolean {
  const given = [...new URLSearchParams(marks)]
  // each field is looked at once, however often a request may name a long one
  if (new Set(given.map(([name]) => name)).size < given.length) return false
  return given.every(([name, mark]) => markOf(stored[name]) === mark)
}

/** A field that is missing and one that is empty are alike: so they are on the screen. */
function markOf(value: unknown): string {
  const is_empty =
    value === undefined || value === null || value === '' || (Array.isArray(value) && !value.length)
  let mark = 0x811c9dc5
  const text = is_empty ? '' : JSON.stringify(value)
  // sign by sign, a text of millions would be taken apart in many times as long
  for (let place = 0; place < text.length; place++) {
    const sign = text.codePointAt(place)!
    if (sign > 0xffff) place++
    mark = Math.imul(mark ^ sign, 0x01000193)
  }
  return (mark >>> 0).toString(36)
}
