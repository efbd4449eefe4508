import { CodedError } from '#common/errors.ts'

/** Far more than any record has. */
const most_values = 200_000

const [quote, escape] = Buffer.from('"\\')
const separators = new Set(Buffer.from(',[{'))

/**
 * Fails when a JSON text holds too many values. A few megabytes have room for millions, which take so long to read that
 * everybody else would wait.
 */
export function demandFewValues(json: Buffer, most = most_values): void {
  let values = 0
  let is_text = false
  for (let place = 0; place < json.length; place++) {
    const sign = json[place]!
    if (sign === quote) is_text = !is_text
    else if (is_text) place += sign === escape ? 1 : 0
    else if (separators.has(sign) && ++values > most)
      throw new CodedError('too_many_values', `More than ${most} values are not read`)
  }
}

/** Reads what somebody sent beside the API. */
export function readJSON(json: Buffer, most?: number): unknown {
  demandFewValues(json, most)
  return JSON.parse(json.toString())
}
