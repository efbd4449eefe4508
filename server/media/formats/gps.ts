import type { Place } from '#common/records.ts'

/**
 * The place in a photo's EXIF block. Nothing else of the block is read: a photo of 60 kB can name all of it as the
 * value of each of its thousands of fields.
 */
export function placeIn(exif: Buffer | undefined): Place | undefined {
  try {
    return exif && readPlace(exif.subarray(exif.toString('latin1', 0, 4) === 'Exif' ? 6 : 0))
  } catch {
    return undefined // it ends before it should
  }
}

function readPlace(block: Buffer): Place | undefined {
  const is_little = block.toString('latin1', 0, 2) === 'II'
  const short = (at: number) => (is_little ? block.readUInt16LE(at) : block.readUInt16BE(at))
  const long = (at: number) => (is_little ? block.readUInt32LE(at) : block.readUInt32BE(at))

  /** Where the value of a field stands; `list` is where its list begins. */
  function find(list: number, field: number): number | undefined {
    const end = list + 2 + 12 * short(list)
    for (let at = list + 2; at < end; at += 12) if (short(at) === field) return at + 8
  }

  const gps_field = find(long(4), 0x8825)
  if (gps_field === undefined) return undefined
  const gps = long(gps_field)

  /** A field of degrees, minutes and seconds, each a fraction; the field before it names the half of the earth. */
  function inDegrees(field: number, negative: string): number {
    const value = find(gps, field)
    if (value === undefined) return NaN
    const parts = [0, 1, 2].slice(0, long(value - 4)).map((part) => long(value) + 8 * part)
    const degrees = parts.reduce((sum, at, part) => sum + long(at) / long(at + 4) / 60 ** part, 0)
    const half = find(gps, field - 1)
    return half !== undefined && block[half] === negative.charCodeAt(0) ? -degrees : degrees
  }

  const [latitude, longitude] = [inDegrees(2, 'S'), inDegrees(4, 'W')]
  // Cameras without a fix write zeros, or zero divided by zero; some programs write places that no map has.
  const is_known = Math.abs(latitude) <= 90 && Math.abs(longitude) <= 180 && Boolean(latitude || longitude)
  return is_known ? { latitude, longitude } : undefined
}
