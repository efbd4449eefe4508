import { expect, test } from 'vitest'
import { cleanNumberText, numberOf } from './number-text.ts'

test.each([
  ['1,5', '1,5', 1.5],
  [' 12 000 €', '12000', 12000],
  ['-1-2.3,4.5', '-12.345', -12.345],
  ['1e5', '15', 15],
  ['', '', 0],
  ['-', '-', 0],
])('%j is kept as %j and means %j', (typed, kept, number) => {
  expect(cleanNumberText(typed)).toBe(kept)
  expect(numberOf(kept)).toBe(number)
})
