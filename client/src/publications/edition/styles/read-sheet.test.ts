/*
 * Checks that a sheet cut off at any length is still read, and that whatever contains
 * `referrer-policy` is dropped, also in capitals or with escapes.
 */
import { expect, test } from 'vitest'
import { readSheet } from './read-sheet.ts'

test('a sheet can be read after every letter that somebody types', () => {
  const sheet = '/* a */ .a { color: red; p::before { content: "}" } } @page chapter:left { margin: 1mm }'
  for (let length = 0; length <= sheet.length; length++)
    expect(() => readSheet(sheet.slice(0, length))).not.toThrow()
  expect(readSheet('.a { p { top: 0').trim()).toBe('.a p { top: 0}')
})

test.each(['referrer-policy', 'REFERRER-policy', 'referr\\65 r-p\\olicy', 'referr\\000065\r\nr-policy'])(
  'a sheet with %s has no browser tell the address of the page',
  (name) => {
    const picture = `url("//a" ${name}(unsafe-url))`
    // It stands in an at-rule, a custom property and a plain declaration; only `top` may remain.
    const sheet = `@import ${picture}; p { --a: ${picture}; background: ${picture}; top: 0 }`
    expect(readSheet(sheet).replace(/\s/g, '')).toBe('p{top:0}')
  },
)
