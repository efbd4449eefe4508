/** A book with chapters in markdown and in the markup of the text editor; each word and picture has a mark of its own. */
export interface RandomBook {
  /**
   * `title` may be empty, `column_count` runs from 1 to 3, and `starts_on_page` is `in_flow`,
   * `page`, `left` or `right`.
   */
  chapters: { title: string; content: string; column_count: number; starts_on_page: string }[]
  page_width: number
  page_height: number
  css: string
}

const LATIN = 'aeiounrst'

/** All that chapters can hold, in any order. The same for each seed. */
export function randomBook(seed: number): RandomBook {
  // Words and picture addresses draw on this one counter, so no mark occurs twice in a book.
  let marks = 0
  let state = seed * 7919
  // Gives a whole number from 0 to n - 1 and moves `state` on, so the order of calls decides the
  // book. Seed 1 starts at 7919, and the first call makes 7919 * 48271 = 382258049; modulo 3 that
  // is 2, so the first title is the empty one. A seed of 0 stays at 0 and picks the first entry
  // everywhere.
  const upTo = (n: number) => (state = (state * 48271) % 2147483647) % n
  const oneOf = <T>(list: readonly T[]) => list[upTo(list.length)]!
  const word = () => `w${marks++}`
  const words = (n: number) => Array.from({ length: n }, word).join(' ')
  const lines = (n: number, line: () => string) => Array.from({ length: n }, line).join('\n')
  const source = () =>
    `http://book.test/${word()}/${oneOf([60, 300, 1600])}x${oneOf([200, 700, 1500, 4000])}.svg`
  const picture = (more = '') => `(image: ${source()}${more})`
  // One unbroken run of letters without a mark; with 400 of them it is a word far too long for a
  // line.
  const syllables = (n: number) => Array.from({ length: n }, () => oneOf([...LATIN])).join('')

  // Functions, not strings, so that a block picked twice gets new marks and lengths. Adding one
  // changes what every later pick of a seed yields.
  const blocks = [
    () => words(20 + upTo(300)),
    () => `${'#'.repeat(1 + upTo(4))} ${words(3)}`,
    () => lines(5 + upTo(30), () => words(5)),
    () => lines(3 + upTo(20), () => `1. ${words(4 + upTo(40))}\n   - ${words(6)}`),
    () => lines(2 + upTo(4), () => `- ${words(9)}\n\n  ${picture()}\n\n  > ${words(20)}\n`),
    () => `> ${words(60)}\n>\n> **${words(60)}**`,
    () => `| a | b |\n|---|---|\n${lines(2 + upTo(30), () => `| ${words(5)} | ${words(5 + upTo(15))} |`)}`,
    () => `| ${words(1)} | b |\n|---|---|\n${lines(2 + upTo(5), () => `| ![](${source()}) | ${words(9)} |`)}`,
    () => `\`\`\`js\n${lines(3 + upTo(40), () => `  if (${words(1)}) {\n\n    // ${words(4)}\n  }`)}\n\`\`\``,
    () => `\`\`\`\n${lines(3 + upTo(40), () => `  ${words(6)}`)}\n\`\`\``,
    () => picture(),
    () => `![${syllables(5)}](${source()})`,
    () => `${words(5)} ![](${source()}) ${words(50)}`,
    () =>
      picture(` caption: "${words(4)}" float: ${oneOf(['left', 'right'])} width: ${oneOf(['4cm', '50%'])}`),
    () => `${picture()} ${picture(` caption: "${words(4)}"`)} ${picture()}`,
    () => picture(` size: ${oneOf(['full', 'full-cover'])} caption: "${words(2)}"`),
    () => oneOf(['---', '(break: page)', '(break: left)', '(break: right)']),
    () => `<p style="display: none">hidden</p>\n\n${words(9)}<br><br><em>${words(80)}</em>`,
    () => `<ul><li>${words(30)}<ul><li class="ql-indent-1">${words(50)}</li></ul></li></ul>`,
    () => `<div style="border: 1px solid; padding: 1em"><p>${words(70)}</p><p>${words(70)}</p></div>`,
    () => `${words(3)} ${syllables(400)} ${words(3)}`,
    () => `<details><summary>${words(3)}</summary>${words(30)}</details>`,
    () => `<p dir="rtl">${words(90)}</p>`,
  ]
  // Entries listed twice are twice as likely. Both `words(2)` run before the pick, so each title
  // uses up four marks, even an empty one. The blank line between the 1 to 11 blocks keeps
  // markdown from merging neighbours.
  const chapters = Array.from({ length: 4 }, () => ({
    title: oneOf([words(2), words(2), '']),
    column_count: oneOf([1, 1, 2, 3]),
    starts_on_page: oneOf(['in_flow', 'in_flow', 'page', 'left', 'right']),
    content: Array.from({ length: 1 + upTo(11) }, () => oneOf(blocks)()).join('\n\n'),
  }))
  const [page_width, page_height] = oneOf([
    [148, 210],
    [297, 210],
    [120, 160],
    [210, 297],
  ] as const)
  // Drawn last, so another sheet in this list leaves the chapters and page size of a seed as they
  // were.
  const css = oneOf([
    '',
    '@page { margin: 15mm } .edition { font-size: 10pt; text-align: justify; hyphens: auto }',
    '.edition pre, .edition td { padding: 0.5em; border: 1px solid } .edition .media { margin: 2cm 0 }',
    '.edition p { margin: 0; text-indent: 1.5em; orphans: 3; widows: 3 }',
    ':is(h1, h2) { break-after: avoid } h1, h2 { & + p { break-before: avoid } } .edition p { break-inside: avoid }',
    '.chapter { padding: 1cm; border: 2px solid } li, blockquote { break-inside: avoid } h2 { break-before: page }',
  ])
  return { chapters, page_width, page_height, css }
}
