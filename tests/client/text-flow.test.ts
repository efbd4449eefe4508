/*
 * Checks in a real browser how a text is poured through a chain of cells with fixed heights, and
 * where it is cut. A row of the table gives the text, the heights and the contents expected; flow
 * builds the cells, runs handleAllChains over the body and reads the cells back. The tests share
 * one page, whose module and style sheet are loaded once, and a run replaces the whole body, so
 * nothing is left from the run before.
 */
import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openBrowser } from '../support/browser.ts'
import { addModule } from '../support/in-browser.ts'

let browser: Browser
let page: Page

/** In a real browser, since words are measured. */
beforeAll(async () => {
  browser = await openBrowser()
  page = await browser.newPage()
  await addModule(page, 'client/src/publications/edition/grids/text-flow.ts')
  // A word fills a line of 20 pixels.
  await page.addStyleTag({
    content: `.grid-cell { width: 50px; overflow: hidden; font: 16px/20px monospace }
      p, ul, ol, blockquote { margin: 0 0 20px; padding: 0 } .media { break-inside: avoid }`,
  })
})
afterAll(() => browser.close())

/**
 * The lazy group takes the words of the warning alone, so a cell reads as its content followed by,
 * say, [Text Overflow].
 */
const warning = /<div class="_textOverflowWarning"><span class="u-warning">(.*?)<\/span><\/div>/

/** Runs a text through cells of the given heights; tells what each holds then, and in brackets its warning. */
async function flow(text: string, heights: number[]) {
  // The cell with index 0 gets the whole text; the others start empty.
  const cells = heights.map((height, place) => {
    const attributes = `data-grid-area-id="A" data-grid-area-is-chain-index="${place}"`
    return `<div class="grid-cell" ${attributes} style="height: ${height}px">${place ? '' : text}</div>`
  })
  // A page may hold them in any order.
  const book = `<div class="pagedjs_page">${cells.toReversed().join('')}</div>`
  await page.evaluate(`document.body.innerHTML = ${JSON.stringify(book)}`)
  await page.evaluate('tested.handleAllChains(document.body)')
  // Locators come in document order, which is last cell first here. The contents are therefore
  // turned round again below, or they would not match the order of the heights.
  const filled = await page.locator('.grid-cell').all()
  const contents = await Promise.all(filled.map((cell) => cell.innerHTML()))
  return contents.toReversed().map((content) => content.replace(warning, ' [$1]'))
}

const picture = (height: number) => `<svg class="media" width="20" height="${height}"></svg>`

// In the list, 40 pixels hold a111 and b222, 20 hold c333, and 60 hold d444 and e555. The rest of
// a divided item is shown as a block and so does not count; with start="3" the next real item,
// e555, gets the number 3.
test.each<[what: string, html: string, heights: number[], cells: string[]]>([
  ['fits, though its last margin does not', '<p>a111 b222</p>', [40, 40], ['<p>a111 b222</p>', '']],
  [
    'runs through all cells, and its marks with it',
    '<p id="x" lang="fr">a111 <b>b222 c333 d444</b></p>',
    [40, 20, 40],
    [
      '<p id="x" lang="fr" data-split-to="">a111 <b data-split-to="">b222 </b></p>',
      '<p lang="fr" data-split-from="" data-split-to=""><b data-split-from="" data-split-to="">c333 </b></p>',
      '<p lang="fr" data-split-from=""><b data-split-from="">d444</b></p>',
    ],
  ],
  [
    'is too long for all of them',
    '<p>a111</p><p>b222</p>',
    [20, 10],
    ['<p>a111</p>', '<p>b222</p> [Text Overflow]'],
  ],
  [
    'is a list, which goes on counting',
    '<ol><li>a111</li><li>b222 c333 d444</li><li>e555</li></ol>',
    [40, 20, 60],
    [
      '<ol data-split-to=""><li>a111</li><li data-split-to="">b222 </li></ol>',
      '<ol data-split-from="" start="3" data-split-to=""><li data-split-from="" style="display: block;" data-split-to="">c333 </li></ol>',
      '<ol data-split-from="" start="3"><li data-split-from="" style="display: block;">d444</li><li>e555</li></ol>',
    ],
  ],
  [
    'has a picture that only the next cell can hold',
    `${picture(40)}<p>a111</p>`,
    [20, 60],
    ['', `${picture(40)}<p>a111</p>`],
  ],
  [
    'has a picture that no cell can hold: the words behind it are printed all the same',
    `${picture(99)}<p>a111</p>`,
    [40, 40],
    [`${picture(99)} [Text Overflow (Blocker)]`, '<p>a111</p>'],
  ],
])('a text that %s', async (_what, html, heights, cells) => {
  expect(await flow(html, heights)).toEqual(cells)
})
