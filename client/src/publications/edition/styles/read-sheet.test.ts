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
    const sheet = `@import ${picture}; p { --a: ${picture}; background: ${picture}; top: 0 }`
    expect(readSheet(sheet).replace(/\s/g, '')).toBe('p{top:0}')
  },
)

test.each([
  'background: url(//a)',
  'background: url("https:a")',
  'background: u\\72l("\\2f\\\\a")',
  'background: url("/\t/a")',
  `background: image-set("//a" 1x)`,
  `--a: "//a"`,
  `content: "url('data:" url(//a) "')"`,
  `background: /*url('data:*/ url(//a) /*')*/`,
])('a sheet brings nothing from other sites, which would hear what stands in the book: %s', (style) => {
  expect(readSheet(`p { ${style}; top: 0 }`).replace(/\s/g, '')).toBe('p{top:0}')
  expect(readSheet(`@font-face { font-family: five; unicode-range: U+35; src: url(//a) }`)).not.toContain(
    '//',
  )
})

test.each(['p { top: "', 'p { "', 'a[b="', 'a "', 'p { top: 0 } "', 'p { ('])(
  'nor does one in which a string ends with its line: %s',
  (beginning) => {
    const hidden = 'i[src*=a] { top: 0 } b { background: url(//a) } @font-face { src: url(//a) }'
    expect(readSheet(`${beginning}\n} } ${hidden} c { d: "; top: 0 }`)).not.toMatch(/\/\/a|src\*/)
    expect(readSheet(`${beginning}\n} } ${hidden} ";`)).not.toMatch(/\/\/a|src\*/)
  },
)

test.each([
  '[src*=a]',
  ':is(b, [S\\52 C /**/ *= "a"])',
  '[href^="./thumbs/a"]',
  '[src$="a/b.jpg"]',
  '[src|=a]',
])('a sheet spells no address of a picture: %s', (selector) =>
  expect(readSheet(`i${selector} { top: 0 } @scope (${selector}) { p { top: 0 } }`).trim()).toBe(''),
)

test.each([
  '[href^="https://"]::after { content: "https://a " attr(href) }',
  '[href^="#our-hens"] { top: 0 }',
  '[src$=".svg"] { top: 0 }',
  'a { background: url("/a/b.png") }',
  `a { background: url(${location.origin}/a.png) }`,
  `a { background: url("data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg'/>") }`,
  '@font-face { src: url(data:font/woff2;base64,a//b) }',
])('all else in a sheet stays: %s', (rule) =>
  expect(readSheet(rule).replace(/\s/g, '')).toBe(rule.replace(/\s/g, '')),
)
