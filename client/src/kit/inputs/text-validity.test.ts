/*
 * Checks the counted length and the verdict together, for plain text and markup.
 */
import { expect, test } from 'vitest'
import { textValidity, type TextRules } from './text-validity.ts'

// Length is counted in UTF-16 units after trimming, so the emoji makes 2. In markup the tags
// vanish and `&amp;` counts as one character, which leaves 13.
test.each<[unknown, TextRules, number, boolean]>([
  ['', {}, 0, true],
  [undefined, { required: true }, 0, false],
  ['  \n ', { required: true }, 0, false],
  ['<p><br></p>', { required: true, is_markup: true }, 0, false],
  ['<secret', { required: true }, 7, true],
  ['a <b>word</b> &amp; more', { is_markup: true }, 13, true],
  [' twelve      ', { minlength: 7 }, 6, false],
  ['x'.repeat(60), { maxlength: 60 }, 60, true],
  ['x'.repeat(61), { maxlength: 60 }, 61, false],
  ['x', { minlength: 0, maxlength: 0 }, 1, true],
  ['🙂', { maxlength: 1 }, 2, false],
  [0, { required: true }, 1, true],
])('%j under %j', (value, rules, length, is_valid) => {
  expect(textValidity(value, rules)).toEqual({ length, is_valid })
})
