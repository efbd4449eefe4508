/*
 * Checks which typed sizes are accepted, rounded, held between 6 and 200 pixels, or refused as no
 * number.
 */
import { expect, it } from 'vitest'
import { normalizeSize } from './text-size.ts'

it.each([
  ['12,5', '12.5px'],
  [' 20 PX ', '20px'],
  ['250', '200px'],
  ['3', '6px'],
  ['9.999', '10px'],
  ['px', undefined],
  ['  ', undefined],
  ['large', undefined],
  ['Infinity', undefined],
])('%s gives %s', (typed, size) => expect(normalizeSize(typed)).toBe(size))
