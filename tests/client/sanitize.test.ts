/*
 * Loads modules of the client into a real browser page and calls them there as `tested`. One part
 * compares markup before and after purification, case by case. The other feeds in thousands of
 * elements and limits what comes out, or the time it takes. Time limits are set against a simpler
 * text measured on the same machine, plus a fixed allowance, so they hold on slow machines too.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openBrowser } from '../support/browser.ts'
import { addModule } from '../support/in-browser.ts'

/** In a real browser, since only its parser tells what markup does. */
async function onPage(use: (page: Page) => Promise<void>) {
  // Each use has a browser of its own, which is closed even when an expectation fails.
  const browser = await openBrowser()
  try {
    await use(await browser.newPage())
  } finally {
    await browser.close()
  }
}

/** Milliseconds. */
const timeOf = (page: Page, work: string, before = '') =>
  page.evaluate<number>(`(() => {
    ${before}
    const start = performance.now()
    ${work}
    return performance.now() - start
  })()`)

/**
 * Each case is a pair of what is stored and what must come out. A string has to match exactly; a
 * pattern serves where the result is long or may vary. Further settings are handed on as arguments
 * after the stored text.
 */
async function expectShown(
  module: string,
  name: string,
  cases: [string | undefined, string | RegExp][],
  ...settings: string[]
) {
  await onPage(async (page) => {
    await addModule(page, module)
    for (const [stored, shown] of cases) {
      // JSON makes the values safe to paste into code, quotes and line breaks included. For
      // `undefined` nothing is pasted, so the function is called without an argument.
      const given = [stored, ...settings].map((value) => JSON.stringify(value))
      expect(await page.evaluate(`tested.${name}(${given})`)).toEqual(
        typeof shown === 'string' ? shown : expect.stringMatching(shown),
      )
    }
  })
}

// Some cases are about amount, not kind. Of 500 nested `ins`, between 9 and 29 remain and the
// picture inside is kept; of 500 videos, the first 100 stay and the other 400 become empty spans.
// A `rowspan` of 9 goes while one of 2 stays, and a `colspan` of 999 goes as well.
test('stored text comes out as markup that can do no harm', () =>
  expectShown('client/src/core/values/sanitize.ts', 'sanitize', [
    ['<b style="color: red">a</b><script>b</script>', '<b style="color: red">a</b>'],
    ['<style>*{display:none}</style>a', 'a'],
    ['<form action="https://x.example"><i>a</i></form>', '<i>a</i>'],
    ['<a href="javascript:x">a</a>', '<a>a</a>'],
    [
      '<a href="https://x.example" target="b" rel="opener">a</a>',
      '<a href="https://x.example" target="_blank" rel="noopener">a</a>',
    ],
    ['<img src="x" onerror="b()">', '<img src="x">'],
    ['<button popovertarget="a">b</button><i popover>c</i>', '<button>b</button><i>c</i>'],
    ['<button command="show-modal" commandfor="a">b</button>', '<button commandfor="a">b</button>'],
    ['<label for="a">b</label>', '<label>b</label>'],
    [
      '<table><tbody><tr><td rowspan="9">a</td></tr></tbody></table>',
      '<table><tbody><tr><td>a</td></tr></tbody></table>',
    ],
    [
      '<table><tbody><tr><td rowspan="2" colspan="999">a</td></tr></tbody></table>',
      '<table><tbody><tr><td rowspan="2">a</td></tr></tbody></table>',
    ],
    ['<marquee>a</marquee><<x>svg><input type="date">b', 'a&lt;svg&gt;b'],
    ['<ins>'.repeat(500) + '<img src="x" onerror="b()">', /^(<ins>){9,29}<img src="x">(<\/ins>)+$/],
    ['<video></video>'.repeat(500), /^(<video><\/video>){100}(<span><\/span>){400}$/],
    ['<p dir="rtl">a<span dir="ltr">b</span></p>', '<p dir="rtl">a<span>b</span></p>'],
    ['<img alt="a<b, c<d"> <b>e</b>', '<img alt="a&lt;b, c&lt;d"> <b>e</b>'],
    ["<img src=x\n alt='a<b'>b", '<img src="x" alt="a&lt;b">b'],
    ['a<script>for(;i<n;i++){}</script>b', 'ab'],
    ['<p><!-- a -->I &lt;3 you</p>', '<p>I &lt;3 you</p>'],
    ['<ins>'.repeat(510) + '<hr>'.repeat(20_000), /^(<ins>)+<hr>/],
    ['<a href="x"><div>'.repeat(5000) + 'b', /b</],
    ['<div dir=auto>' + '<p>1'.repeat(50_000), /^<div><p>1<\/p>/],
    ['<b>dir="auto"</b>', '<b>dir="auto"</b>'],
    ['<frameset><b>a<i>b', '<b>a<i>b</i></b>'],
    ['<p style="color: red; filter: blur(9px); columns: 2">a</p><svg></svg>', '<p style="color: red;">a</p>'],
    [
      ' <B>a <i title="<b>">b</B> c</i> &lt;b&gt;\u00a0',
      ' <b>a <i title="&lt;b&gt;">b</i></b> c &lt;b&gt;&nbsp;',
    ],
    [undefined, ''],
  ]))

test.each([
  ['core/values/sanitize.ts', 'sanitize'],
  ['publications/edition/document/sanitize-text.ts', 'sanitizeText'],
])(
  'looks that nobody closes stop no page of those who see them, by %s',
  (module, name) =>
    onPage(async (page) => {
      // The parser opens unclosed `b` elements again in each following item, here 400 in each of
      // 1000, which makes 400,000 elements. The number at the end of each class is needed: of
      // elements that are exactly alike, the parser repeats no more than three.
      const looks = Array.from({ length: 400 }, (_, n) => `<b class="${'-'.repeat(100)}${n}">`).join('')
      await addModule(page, `client/src/${module}`)
      // Each of these changes how the parser treats what follows, and with it which of the open
      // looks are carried on.
      for (const between of [
        '',
        '<form>',
        '<table>',
        '<object>',
        '<template><table>',
        '<x-template><table>',
      ]) {
        const stored = JSON.stringify(`<li>${looks}a${between}${'<li>a'.repeat(1000)}`)
        // Puts the result into the page, where it is parsed a second time. The counts below
        // therefore concern what a reader's browser would build, not just the returned text.
        await page.evaluate(`document.body.innerHTML = tested.${name}(${stored})`)
        // The first item and the 1000 after it: the looks may be cut, but no line may be lost.
        expect(await page.locator('li').count()).toBe(1001)
        expect(await page.locator('*').count()).toBeLessThan(20_000)
        // each line with the long looks of all before it would take gigabytes
        expect((await page.innerHTML('body')).length).toBeLessThan(2 * stored.length)
      }
    }),
  20_000,
)

test('the words of a text with thousands of films are there at once', () =>
  onPage(async (page) => {
    await addModule(page, 'client/src/core/values/strings.ts')
    // 5000 elements with one letter each must leave 5000 letters, so quick work that drops words
    // does not pass.
    const time = (tag: string) =>
      timeOf(
        page,
        `if (tested.withoutTags('<${tag}>a</${tag}>'.repeat(5000)).length !== 5000) throw new Error('Words are missing')`,
      )
    // A first run whose time is thrown away, so that starting up does not count in the comparison.
    // The tests below do the same.
    await time('label')
    // If labels take 5 ms, films may take up to 300 ms: 20 times 5, plus 200.
    expect(await time('video')).toBeLessThan(20 * (await time('label')) + 200)
  }))

test('lines inside thousands of others are purified as fast as those beside each other', () =>
  onPage(async (page) => {
    await addModule(page, 'client/src/core/values/sanitize.ts')
    // Repeated 5000 times, `<sub><hr>` is never closed and nests ever deeper, while
    // `<sub></sub><hr>` stays flat. Work that grows with the depth would break the limit below.
    const time = (line: string) => timeOf(page, `tested.sanitize('${line}'.repeat(5000))`)
    await time('<sub></sub><hr>')
    expect(await time('<sub><hr>')).toBeLessThan(8 * (await time('<sub></sub><hr>')) + 200)
  }))

test('thousands of items outside of lists are drawn at once', () =>
  onPage(async (page) => {
    await page.addStyleTag({ path: 'client/src/kit/styles/texts.css' })
    // The box is filled before the clock starts. Only adding, laying out and removing it are
    // timed, and asking for its rectangle is what forces the layout.
    const time = (tag: string) =>
      timeOf(
        page,
        'document.body.append(box); box.getBoundingClientRect(); box.remove()',
        `const box = document.createElement('div')
        box.style.containerType = 'inline-size'
        box.innerHTML = '<div>' + '<${tag}>a</${tag}>'.repeat(8000) + '</div>'`,
      )
    await time('p')
    expect(await time('li')).toBeLessThan(5 * (await time('p')) + 200)
  }))

// Unlike `sanitize`, this one keeps a frame with a web address or a PDF among the medias, but cuts
// its `allow` down to entries such as autoplay and fullscreen. Fields come out read-only. In one
// style, `\70` is the CSS way to write the letter p, so a plain search for the forbidden word
// would not find it.
test('so do the texts of books, which may hold frames', () =>
  expectShown('client/src/publications/edition/document/sanitize-text.ts', 'sanitizeText', [
    ['<p onclick="b()">a</p><script>b</script>', '<p dir="auto">a</p>'],
    ['<li dir="rtl">a</li>', '<li dir="rtl">a</li>'],
    ['<i style="background: url(a)">a</i>', '<i style="background: url(a)">a</i>'],
    ['<i style="background: url(\'//b\' REFERRER-policy(unsafe-url))">a</i>', '<i>a</i>'],
    ['<i style="--a: url(\'//b\' referrer-\\70olicy(unsafe-url))">a</i>', '<i>a</i>'],
    ['<img src="//b" referrerpolicy="unsafe-url">', '<img src="//b">'],
    [
      '<iframe src="https://x.example" allowfullscreen></iframe>',
      '<iframe src="https://x.example" allowfullscreen=""></iframe>',
    ],
    [
      '<iframe src="https://x.example" allow="Camera; autoplay; microphone *; fullscreen *"></iframe>',
      '<iframe src="https://x.example" allow="autoplay; fullscreen *"></iframe>',
    ],
    ['<iframe src="javascript:b()"></iframe>', ''],
    ['<iframe src="./medias/a.pdf"></iframe>', '<iframe src="./medias/a.pdf"></iframe>'],
    ['<iframe src="./medias/a.html?.pdf"></iframe>', ''],
    ['<input><textarea></textarea>', '<input readonly=""><textarea readonly=""></textarea>'],
    ['<iframe srcdoc="<script>b</script>"></iframe>', ''],
    ['<style>*{display:none}</style><form>a</form>', 'a'],
    ['<form><input name="matches">a</form>', '<input readonly="">a'],
    ['<frameset><b>a<i>b', '<b>a<i>b</i></b>'],
  ]))
