/** MP4 files are boxes within boxes: four bytes for their size, four letters, and what they hold. */
export interface Box {
  type: string
  at: number
  /** Where its content begins. */
  start: number
  end: number
}

/** The boxes that follow one another in a part of a file. */
export function boxesIn(bytes: DataView, { start: from, end: to }: Pick<Box, 'start' | 'end'>): Box[] {
  const found: Box[] = []
  for (let at = from; at + 8 <= to;) {
    const box = boxAt(bytes, at, to)
    found.push(box)
    at = box.end
  }
  return found
}

/** Sizes of 0 and 1 stand for "up to the end" and "told in the eight bytes that follow". */
export function boxAt(bytes: DataView, at: number, to = Infinity, offset = 0): Box {
  const place = at - offset
  const size = bytes.getUint32(place)
  const type = String.fromCharCode(...[4, 5, 6, 7].map((byte) => bytes.getUint8(place + byte)))
  const length = size === 1 ? Number(bytes.getBigUint64(place + 8)) : size || to - at
  if (length < 8) throw new RangeError(`A box of ${length} bytes`)
  return { type, at, start: at + (size === 1 ? 16 : 8), end: at + length }
}

/** A list, since a long film has more of them than a function takes. */
export function numbers(values: number[]): Uint8Array {
  const bytes = new DataView(new ArrayBuffer(4 * values.length))
  values.forEach((value, place) => bytes.setUint32(4 * place, value))
  return new Uint8Array(bytes.buffer)
}

export function box(type: string, ...parts: Uint8Array[]): Uint8Array {
  const size = parts.reduce((sum, part) => sum + part.length, 8)
  const made = new Uint8Array(size)
  made.set(numbers([size]))
  made.set(
    [...type].map((letter) => letter.charCodeAt(0)),
    4,
  )
  let at = 8
  for (const part of parts) {
    made.set(part, at)
    at += part.length
  }
  return made
}
