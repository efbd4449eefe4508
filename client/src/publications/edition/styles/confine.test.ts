/*
 * Pins down, as pairs of a sheet and its expected result, how selectors are kept to `.book`, and
 * that a sheet cut off anywhere can still be read. Results are compared exactly, spaces included.
 */
import { expect, test } from 'vitest'
import { confine, readSheet } from './confine.ts'

/**
 * `:where()` adds no specificity, so the mark itself doesn't change the weight of a selector.
 */
const inside = ':where(.book, .book *)'

test.each([
  ['button, .book p { top: 0 }', `button${inside}, .book p${inside} { top: 0 }`],
  ['body { display: none }', `.book${inside} { display: none }`],
  [':not(.book) { display: none }', `:not(.book)${inside} { display: none }`],
  ['li::marker { color: red }', `li${inside}::marker { color: red }`],
  ['@media print { p { top: 0 } }', `@media print { p${inside} { top: 0 } }`],
  ['@keyframes a { from { top: 0 } }', '@keyframes a { from { top: 0 } }'],
  ['@page { margin: 0 }', '@page { margin: 0 }'],
])('%s reaches nothing outside the book', (sheet, confined) => {
  expect(confine(sheet, '.book')).toBe(confined)
})

test('a sheet can be read after every letter that somebody types', () => {
  const sheet = '/* a */ .a { color: red; p::before { content: "}" } } @page chapter:left { margin: 1mm }'
  for (let length = 0; length <= sheet.length; length++)
    expect(() => confine(readSheet(sheet.slice(0, length)), '.book')).not.toThrow()
  expect(readSheet('.a { p { top: 0').trim()).toBe('.a p { top: 0}')
})
