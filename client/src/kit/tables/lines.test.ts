/*
 * Checks that rows keep their ids when a table changes. Each case compares a table with the same
 * three rows, `ab`, `cd` and `ef`.
 */
import { expect, it } from 'vitest'
import { followLines } from './lines.ts'
import { readCell } from './table.ts'

/**
 * Each letter is a cell, and a space an empty one.
 */
const rows = (...texts: string[]) => texts.map((text) => [...text].map((letter) => readCell(letter.trim())))

it.each([
  ['a row that moved', rows('cd', 'ab', 'ef'), [1, 0, 2]],
  ['columns that moved', rows('ba', 'dc', 'fe'), [0, 1, 2]],
  ['a new column', rows('ab ', 'cd ', 'ef '), [0, 1, 2]],
  ['a changed cell', rows('ab', 'cX', 'ef'), [0, 1, 2]],
  ['a changed cell while another row moves up', rows('ef', 'aX', 'cd'), [2, 0, 1]],
  ['a row taken out', rows('ab', 'ef'), [0, 2]],
  ['a new row', rows('ab', 'cd', 'ef', '  '), [0, 1, 2, undefined]],
])('recognises %s', (_what, after, expected) => {
  const before = followLines([], rows('ab', 'cd', 'ef'))
  const ids = before.map(({ id }) => id)
  // Ids become places in the old table; `undefined` marks a new id.
  const places = followLines(before, after).map(({ id }) => (ids.includes(id) ? ids.indexOf(id) : undefined))
  expect(places).toEqual(expected)
})
