/*
 * Checks how typed text is cleaned and which number the cleaned text means.
 */
import { expect, test } from 'vitest'
import { cleanNumberText, numberOf } from './number-text.ts'

// `10,000` is one group of thousands, but `0,125` begins with zero and `1234,567` has four digits
// in front, so both are decimals.
test.each([
  ['1,5', '1,5', 1.5],
  [' 12 000 €', '12000', 12000],
  ['10,000', '10,000', 10000],
  ['10.000', '10.000', 10000],
  ['1,234,567', '1,234,567', 1234567],
  ['1.234,5', '1.234,5', 1234.5],
  ['-1,234.56', '-1,234.56', -1234.56],
  ['0,125', '0,125', 0.125],
  ['1234,567', '1234,567', 1234.567],
  ['1-2', '12', 12],
  ['1e5', '15', 15],
  ['', '', 0],
  ['-', '-', 0],
])('%j is kept as %j and means %j', (typed, kept, number) => {
  expect(cleanNumberText(typed)).toBe(kept)
  expect(numberOf(kept)).toBe(number)
})

test('three decimals are decimals where fractions are asked for', () => {
  // A step of 0.01 is not whole, which turns the thousands rule off.
  expect(numberOf('1,250', 0.01)).toBe(1.25)
})
