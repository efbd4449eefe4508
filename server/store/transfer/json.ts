import { CodedError } from '#common/errors.ts'
import type { Fields } from '#common/records.ts'

/** Far more than any record has, and far deeper than one goes. */
const most_values = 200_000
/** More than most changes have, and the longest list of names. With no more, thousands of requests that wait fill no memory. */
export const few_values = 2000
const most_levels = 100

const [quote, escape] = Buffer.from('"\\')
const separators = new Set(Buffer.from(',[{'))
const beginnings = new Set(Buffer.from('[{'))
const ends = new Set(Buffer.from(']}'))

/**
 * Whether a JSON text holds no more values than that. A few megabytes have room for millions, which take so long to read
 * that everybody else would wait, and what is nested too deep can be read, but not written again.
 */
export function hasFewValues(json: Buffer, most: number): boolean {
  let values = 0
  let levels = 0
  let is_text = false
  for (let place = 0; place < json.length; place++) {
    const sign = json[place]!
    if (sign === quote) is_text = !is_text
    else if (is_text) place += sign === escape ? 1 : 0
    else if (ends.has(sign)) levels--
    else if (separators.has(sign)) {
      if (beginnings.has(sign)) levels++
      if (++values > most || levels > most_levels) return false
    }
  }
  return true
}

/** Reads what somebody sent beside the API. */
export function readJSON(json: Buffer, most = most_values): unknown {
  if (hasFewValues(json, most)) return JSON.parse(json.toString())
  throw new CodedError('record_too_long', `More than ${most} values are not read, nor ${most_levels} levels`)
}

export const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Whatever else somebody sends in the place of a record has no fields. */
export const asRecord = (value: unknown): Fields => (isRecord(value) ? value : {})
