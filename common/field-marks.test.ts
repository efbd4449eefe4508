/*
 * Checks that marks made from known fields fit the stored ones only while those hold the same,
 * with empty and missing fields taken as alike.
 */
import { expect, it } from 'vitest'
import { areUnchanged, markFields } from './field-marks.ts'

it.each([
  [{ pins: ['a', 'b'] }, { pins: ['a', 'b'], title: 'Other' }, true],
  [{ pins: ['a', 'b'] }, { pins: ['b', 'a'] }, false],
  [{ pins: [], $content: '' }, {}, true],
  [{ pins: [] }, { pins: ['a'] }, false],
  [{ 'a&b=c': 'é🌻' }, { 'a&b=c': 'é🌻' }, true],
  [{ on: false }, {}, false],
])('%j, found as %j: unchanged is %j', (known, stored, unchanged) => {
  expect(areUnchanged(markFields(known), stored)).toBe(unchanged)
})

it('a field that is marked over and over is not hashed as often', () => {
  const marks = markFields({ title: 'x' })
  // Each mark fits by itself; the repeated name alone gets the request refused.
  expect(areUnchanged(Array(1000).fill(marks).join('&'), { title: 'x' })).toBe(false)
})
