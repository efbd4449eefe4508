const EBML_HEADER = 0x1a45dfa3
const SEGMENT = 0x18538067
const INFO = 0x1549a966
const DURATION = 0x4489

/**
 * Writes its length into a film that was recorded piece by piece: without one, players show none and won't seek. Only
 * the first kilobyte is read, so the rest may be as long as it likes. Other files come back as they are, and so does one
 * that can't be read, since the device has little room left.
 */
export const writeDuration = (film: Blob, milliseconds: number): Promise<Blob> =>
  withDuration(film, milliseconds).catch((error) => {
    console.warn('The film keeps its pieces', error)
    return film
  })

async function withDuration(film: Blob, milliseconds: number) {
  const head = new DataView(await film.slice(0, 1024).arrayBuffer())
  const segment = findElement(head, SEGMENT, findElement(head, EBML_HEADER, 0)?.end)
  const info = findElement(head, INFO, segment?.start)
  if (!info || info.end > head.byteLength) return film

  const known = findElement(head, DURATION, info.start, info.end)
  if (known) {
    if (known.end - known.start === 4) head.setFloat32(known.start, milliseconds)
    else head.setFloat64(known.start, milliseconds)
    return new Blob([head, film.slice(head.byteLength)], film)
  }
  // Whatever tells its size or a place behind would be wrong once the rest has moved.
  if (segment!.end !== Infinity) return film
  const before = head.buffer.slice(0, info.at)
  const content = head.buffer.slice(info.start, info.end)
  const duration = element(DURATION, 8, (data) => data.setFloat64(0, milliseconds))
  const opening = new DataView(new ArrayBuffer(8))
  opening.setUint32(0, INFO)
  opening.setUint32(4, 0x10000000 | (content.byteLength + duration.byteLength))
  return new Blob([before, opening, content, duration, film.slice(info.end)], film)
}

function element(id: number, size: number, write: (data: DataView) => void) {
  const bytes = new DataView(new ArrayBuffer(3 + size))
  bytes.setUint16(0, id)
  bytes.setUint8(2, 0x80 | size)
  write(new DataView(bytes.buffer, 3))
  return bytes
}

/** The first element of that name among those that follow one another from a place on. */
function findElement(bytes: DataView, wanted: number, from: number | undefined, to = bytes.byteLength) {
  for (let at = from ?? to; at < to;) {
    const id = readNumber(bytes, at)
    const size = id && readNumber(bytes, id.end, { without_marker: true })
    if (!size) return undefined
    const found = { at, start: size.end, end: size.end + size.value }
    if (id.value === wanted) return found
    at = found.end
  }
}

/** Numbers begin with as many zero bits as bytes follow the first. One whose bits are all set stands for "unknown". */
function readNumber(bytes: DataView, at: number, { without_marker = false } = {}) {
  if (at >= bytes.byteLength) return undefined
  const first = bytes.getUint8(at)
  const length = Math.clz32(first) - 23
  if (length > 8 || at + length > bytes.byteLength) return undefined
  const highest = 2 ** (8 - length)
  let value = without_marker ? first - highest : first
  let is_unknown = without_marker && value === highest - 1
  for (let place = 1; place < length; place++) {
    const byte = bytes.getUint8(at + place)
    value = value * 256 + byte
    is_unknown &&= byte === 255
  }
  return { value: is_unknown ? Infinity : value, end: at + length }
}
