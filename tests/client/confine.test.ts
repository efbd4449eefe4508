/*
 * Puts style sheets into a small page, lets confine() limit them to the element with the class
 * book, and compares what the browser then computes. One group of sheets tries to reach the list
 * outside the book and must change nothing. The other shows which elements inside it an ordinary
 * selector finds.
 */
import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openBrowser } from '../support/browser.ts'
import { addModule } from '../support/in-browser.ts'

let browser: Browser
let page: Page
// The list is built to betray outside influence. Its paused animation stands at its end, so
// another 'turn' changes the opacity at once. Its width follows its markers, and its colour comes
// from a variable inherited from html.
beforeAll(async () => {
  browser = await openBrowser()
  page = await browser.newPage()
  await page.setContent(`
    <style>
      @keyframes turn { to { opacity: 0.5 } }
      ol { animation: turn 1s -1s both paused; width: max-content; list-style: lower-alpha inside; color: var(--ink) }
      html { --ink: blue }
    </style>
    <main>
      <ol data-typed="secret"><li>Around</li></ol>
      <div class="edition book"><h1>a</h1><p class="first">b</p><p>c <q>d</q></p></div>
    </main>`)
  await addModule(page, 'client/src/publications/edition/styles/confine.ts')
})
afterAll(() => browser.close())

/**
 * Takes the sheet of the previous case away first, because the page is shared by the tests.
 */
const add = (styles: string) =>
  page.evaluate(`{
    document.querySelector('#sheet')?.remove()
    const sheet = Object.assign(document.createElement('style'), { id: 'sheet', textContent: ${JSON.stringify(styles)} })
    document.head.append(sheet)
    tested.confine(sheet, 'book')
  }`)

const seen = () =>
  page.evaluate(`[document.fonts.size, ...[...document.querySelectorAll('main *')].map((element) => {
    const { color, opacity } = getComputedStyle(element)
    return [element.localName, element.offsetTop, element.offsetWidth, color, opacity].join()
  })]`)

const hide = 'ol { display: none }'
// Names can be spelled in more than one way: '\6b eyframes' is keyframes with an escaped k, and
// 'ſ' equals 's' when case is ignored, as it is for font names.
test.each([
  // a text that goes on in the next line is over for the browser
  `a[b="\n] {} ${hide} "] {}`,
  `:is(a[b="\n]), ol, :is(c["\n]) { display: none }`,
  ':is(a[b="\n]&), ol, :is(&["\n]) { display: none }',
  `@media all, a("\n) { ${hide} "){ b {} }`,
  'p { & { top: 0 } ol:has(~ * &) { display: none } }',
  '@scope (ol) { li { color: red } }',
  // what has a name is known to the whole page
  '@keyframes turn { to { opacity: 0 } }',
  '@\\6b eyframes t\\75rn { to { opacity: 0 } }',
  '@counter-style lower-alpha { system: cyclic; symbols: "xxx" }',
  '@property --ink { syntax: "*"; inherits: false }',
  '@font-face { font-family: "Fira Sans"; src: url(a) }',
  '@font-face { font-family: "Fira ſans"; src: url(a) }',
  // a picture from elsewhere could tell what it asks about
  'main:has([data-typed^="s"]) p { color: red }',
  'ol[data-typed] ~ div p { color: red }',
  'p:is([data-typed] ~ * > *) { color: red }',
  'p:not(:not(main *)) { color: red }',
  'p:nth-child(2 of [data-typed] ~ * > *) { color: red }',
  '.book:has(~ ol), ol + .book { color: red }',
])('%s changes nothing', async (styles) => {
  await add('')
  const before = await seen()
  await add(styles)
  expect(await seen()).toEqual(before)
})

// The letters are the texts of the elements that get the colour. 'p' also yields d, since the q
// inherits from its paragraph, and 'body' stands for the book itself. The paragraph with c is the
// third child, so 2n + 1 fits it and its q.
test.each([
  ['p', 'b c d'],
  ['body', 'a b c d'],
  [':root > h1, .book .first', 'a b'],
  [':not(.book, p)', 'a d'],
  ['h1:has(+ .first), p:nth-child(2n + 1) > :is(q, li)', 'a d'],
  ['.first, html:hover::before', 'b'],
])('%s means %s in a book', async (selector, words) => {
  await add(`@media all { ${selector} { color: rgb(9 9 9) } }`)
  const coloured = await page.evaluate(`[...document.querySelectorAll('.book > *, q')]
    .filter((element) => getComputedStyle(element).color === 'rgb(9, 9, 9)')
    .map((element) => element.firstChild.data.trim()).join(' ')`)
  expect(coloured).toBe(words)
})
