/*
 * Checks what the text editor makes of a text: what it writes after reading one, and what comes of
 * typing, pasting and pressing keys. Most tests need no keyboard and go through pass, which builds
 * a new editor in an empty body, loads the text and returns what write gives. The others leave the
 * editor on window, so that later calls into the page can reach it between key presses. One page
 * serves the whole file, and replacing its body is what parts one test from the next.
 */
import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openBrowser } from '../support/browser.ts'
import { addModule } from '../support/in-browser.ts'

let browser: Browser
let page: Page

beforeAll(async () => {
  browser = await openBrowser()
  page = await browser.newPage()
  await addModule(page, 'client/src/text/editor/create-editor.ts')
})
afterAll(() => browser.close())

/** The text as the editor writes it after it has read it. */
const pass = (text: string, save_format: string): Promise<string> =>
  page.evaluate(`(() => {
    document.body.innerHTML = '<div></div>'
    const { load, write } = tested.createEditor(document.querySelector('div'), {
      formats: ${save_format === 'raw' ? '[]' : 'undefined'},
      save_format: '${save_format}',
      placeholder: '',
    })
    load(${JSON.stringify(text)})
    return write()
  })()`)

/**
 * The empty span stands in each item the editor writes, so an expected list must have it. Further
 * attributes are put right behind the kind, so more has to begin with a space.
 */
const item = (kind: string, text: string, more = '') =>
  `<li data-list="${kind}"${more}><span class="ql-ui" contenteditable="false"></span>${text}</li>`
const card =
  '<figure class="ql-mediacard" contenteditable="false" draggable="false" data-type="image" data-meta_filename="a.meta.txt">' +
  '<div class="ql-mediacard-container"><img draggable="false" src="a.png"><figcaption>1 &lt; 2</figcaption></div></figure>'

// The comparison is of whole strings: the order of attributes, double spaces and the fixed space
// must all come back exactly as they went in.
test.each([
  '<p>Two  spaces, a fixed one&nbsp;! </p>',
  '<p>a</p><p><br></p><p>b</p>',
  `<ol>${item('bullet', 'one')}${item('bullet', 'below', ' class="ql-indent-1"')}</ol>`,
  '<h2 class="ql-align-center" style="line-height: 1.25;">Title</h2><hr><p>after</p>',
  '<p><span style="font-family: &quot;Belle Allure CE&quot;;">letters</span></p>',
  '<div class="u-warning">Careful</div><blockquote>Quote</blockquote>',
  '<div class="ql-code-block-container" spellcheck="false"><div class="ql-code-block" data-language="plain">  a  = 1</div></div>',
  `${card}<p><br></p>`,
  '<p><a href="https://x.example" rel="noopener noreferrer" target="_blank">link</a></p>',
])('%s stays as it is', async (text) => expect(await pass(text, 'html')).toBe(text))

// In raw, line ends of every style become \n and a last one is added, so a\r\nb\rc gives
// a\nb\nc\n, while tags are kept as plain characters. A text without words is written as an empty
// string in both formats.
test.each([
  ['html', 'One line\nand another', '<p>One line</p><p>and another</p>'],
  ['html', '<ul>\n  <li>an old\n    list</li>\n</ul>', `<ol>${item('bullet', 'an old list')}</ol>`],
  ['html', '<p onclick="x()">a<script>b</script></p>', '<p>a</p>'],
  ['html', '<p>a</p>\n<p>b</p> <p>c</p>', '<p>a</p><p>b</p><p>c</p>'],
  ['html', '<h1><br></h1>', ''],
  ['raw', 'a\r\nb\rc', 'a\nb\nc\n'],
  ['raw', '<b>a</b>', '<b>a</b>\n'],
  ['raw', '\n', ''],
])('as %s, %j becomes %j', async (save_format, text, written) =>
  expect(await pass(text, save_format)).toBe(written),
)

test('thousands of medias without a name stop the page once', async () => {
  let alerts = 0
  // With a listener in place, a dialog blocks the page until it is answered; without accept, the
  // evaluation inside pass would not come back.
  page.on('dialog', (alert) => {
    alerts++
    return alert.accept()
  })
  // Three figures without a name stand for thousands: their words survive as paragraphs, and one
  // alert speaks for them together.
  expect(await pass('<figure class="ql-mediacard">a</figure>'.repeat(3), 'html')).toBe('<p>a</p>'.repeat(3))
  expect(alerts).toBe(1)
})

// A number that starts no list stays in the text. In a list, the 2. typed into the second item
// vanishes, but the 24. in the third item stays, as it is not that item's number.
test.each([
  ['24. December', '<p>24. December</p>'],
  // many type the number that the list already shows
  [
    '1. Eggs\n2. Milk\n24. December',
    `<ol>${item('ordered', 'Eggs')}${item('ordered', 'Milk')}${item('ordered', '24. December')}</ol>`,
  ],
])('%j is typed as it is meant', async (typed, written) => {
  await page.evaluate(`(() => {
    document.body.innerHTML = '<div></div>'
    window.editor = tested.createEditor(document.querySelector('div'), { save_format: 'html', placeholder: '' })
    editor.quill.enable()
    editor.quill.focus()
  })()`)
  // Typing presses Enter for a line break, so the list grows here as it does under a user's hands.
  await page.keyboard.type(typed)
  expect(await page.evaluate('editor.write()')).toBe(written)
})

/**
 * One character makes one cell. Cells of a row share their data-row, and the row's place is added
 * to it so that two rows with the same letters stay apart: 12 and 34 get 120 and 341.
 */
const grid = (...rows: string[]) =>
  `<table><tbody>${rows
    .map((row, place) => [...row].map((cell) => `<td data-row="${row}${place}">${cell}</td>`).join(''))
    .map((cells) => `<tr>${cells}</tr>`)
    .join('')}</tbody></table>`

/** `x`, a table with the rows `a b c` and `d e f`, and `y`, of which some is selected for what is pasted or pressed; cells are shown with bars. */
test.each([
  ['a table', 'over the table', [2, 11], 'x /1|2/3|4/ y'],
  ['words', 'over the table', [2, 11], 'x  words  y'],
  ['a table', 'into a cell', [4, 0], 'x /a|1 2 3 4b|c/d|e|f/ y'],
  ['a table', 'over two cells', [4, 3], 'x /a|1 2 3 4|/d|e|f/ y'],
  ['a table', 'behind a word', [1, 0], 'x /1|2/3|4/  /a|b|c/d|e|f/ y'],
  ['Delete', 'over two cells', [4, 3], 'x /a||/d|e|f/ y'],
  ['Control+X', 'over two rows', [4, 7], 'x /a||/||f/ y'],
  ['Z', 'over two rows', [4, 7], 'x /a|Z|/||f/ y'],
  ['Z', 'from before the table into it', [0, 3], 'Z /|b|c/d|e|f/ y'],
  ['Enter', 'from the last cell on', [12, 3], 'x /a|b|c/d|e|/'],
  ['Backspace', 'right below the table', [14, 0], 'x /a|b|c/d|e|f/ y'],
  ['Delete', 'right above the table', [1, 0], 'x /a|b|c/d|e|f/ y'],
])('%s %s leaves each cell below its heading', async (what, _where, [index, length], expected) => {
  // Gives undefined for the names of keys, which is how the steps below tell pressing from
  // pasting.
  const markup = { 'a table': grid('12', '34'), words: 'words' }[what]
  // Places count a line end after x and after each cell: x is at 0, a at 2, b at 4, c at 6, d at
  // 8, e at 10, f at 12 and y at 14. So a selection from 4 with length 3 covers b, its end and c,
  // and one from 12 with length 3 reaches from f into y.
  await page.evaluate(`(() => {
    document.body.innerHTML = '<div></div>'
    const { load, quill, write } = tested.createEditor(document.querySelector('div'), { save_format: 'html', placeholder: '' })
    load(${JSON.stringify(`<p>x</p>${grid('abc', 'def')}<p>y</p>`)})
    quill.enable()
    quill.focus()
    quill.setSelection(${index}, ${length})
    Object.assign(window, { quill, write })
  })()`)
  if (markup)
    await page.evaluate(`quill.clipboard.onPaste(quill.getSelection(), { html: '${markup}', text: '' })`)
  else await page.keyboard.press(what)
  const written: string = await page.evaluate('write()')
  // Bars and slashes are read off the tags between cells and rows, so they must be set before the
  // last step strips the tags that remain. The untouched document comes out as x /a|b|c/d|e|f/ y.
  const shown = written
    .replaceAll('</td><td', '</td>|<td')
    .replace(/<\/tr><tr>|<\/?table>/g, '/')
    .replace(/<\/?p>/g, ' ')
    .replace(/<[^>]+>/g, '')
  expect(shown.trim()).toBe(expected)
})
