import { CodedError } from '#common/errors.ts'

/** Under these names the server puts records into others. One that somebody stored could name any media of the place. */
const embedded = ['_media', '_map_base_media']

/** With a record in the place of a method, whoever wants to write the record as a text fails. */
const isReserved = (name: string) => name in Object.prototype || embedded.includes(name)

/** No record has a number for a name. Thousands of them, in a few kilobytes, would take up to twelve kilobytes each. */
export const isOdd = (name: string) => isReserved(name) || /^\d+$/.test(name)

/**
 * A deep copy of a record as meta files and JSON know it: plain records, lists, dates and single values. The server's own
 * ones name thumbnails by their size.
 */
export function copy<T>(value: T, levels = Infinity, isLeftOut = isReserved): T {
  if (typeof value !== 'object' || value === null) return value
  if (levels === 0) throw new CodedError('record_too_long', 'A record with so many levels is not read')
  if (Array.isArray(value)) return value.map((item) => copy(item, levels - 1, isLeftOut)) as T
  if (value instanceof Date) return new Date(value) as T
  const copied: Record<string, unknown> = {}
  for (const key in value) if (!isLeftOut(key)) copied[key] = copy(value[key], levels - 1, isLeftOut)
  return copied as T
}

/** The same copy without what a meta file can't hold: nothing, null, dates that name no moment. */
export function storable<T>(value: T): T {
  return strip(value) as T
}

function strip(value: unknown): unknown {
  if (typeof value === 'function' || typeof value === 'symbol' || value === null) return undefined
  if (typeof value !== 'object') return value
  if (Array.isArray(value)) return value.map(strip).filter((item) => item !== undefined)
  if (value instanceof Date) return isMoment(value) ? new Date(value) : undefined
  const stripped: Record<string, unknown> = {}
  for (const [key, held] of Object.entries(value)) {
    const kept = isOdd(key) ? undefined : strip(held)
    if (kept !== undefined) stripped[key] = kept
  }
  return stripped
}

/** Years of more or less than four digits can't be written down. */
export function isMoment(date: Date): boolean {
  const year = date.getUTCFullYear()
  return year >= 0 && year <= 9999
}
