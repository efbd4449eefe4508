/*
 * Checks how the editor's HTML and picked medias become markdown with shortcodes, and whether that
 * can be read again. The first tests compare exact strings from turnHtmlToMarkdown and
 * makeStringFromMedias, so blank lines and backslashes count. The later ones hand text to
 * readShortcodes and listAllEmbeddedMedias, which have to understand the same notation.
 */
import { expect, test, vi } from 'vitest'
import { listAllEmbeddedMedias } from '../document/medias-in-text.ts'
import { readShortcodes } from '../document/shortcodes.ts'
import { makeStringFromMedias, turnHtmlToMarkdown } from './media-text.ts'

// It needs the parser of a real browser.
vi.mock('@/core/values/sanitize.ts', () => ({ sanitize: (markup: string) => markup }))

// Each row holds markup and its exact markdown. Lines of one kind are joined by a single line
// break and a change of kind brings a blank line, so "- red" and "- brown" stay together while
// "lay" stands apart. In an ordered list, an item without data-list counts as numbered.
test.each([
  ['<p>One</p><p>two <a href="https://x.org">here</a></p>', 'One\ntwo [here](https://x.org)'],
  [
    '<h2>Hens</h2><p>lay</p><ol><li data-list="bullet">red</li><li data-list="bullet">brown</li></ol><p>eggs</p>',
    '## Hens\n\nlay\n\n- red\n- brown\n\neggs',
  ],
  ['<ol><li data-list="ordered">a</li><li>b</li></ol>', '1. a\n1. b'],
  [
    '<p>Eggs</p><table><tbody><tr><td>hen</td><td>a|b</td></tr><tr><td>Berta</td><td>2*3*4</td></tr></tbody></table>',
    'Eggs\n\n| hen | a\\|b\n|---|---|\n| Berta | 2\\*3\\*4',
  ],
  [
    '<div class="ql-code-block-container"><div class="ql-code-block">for hen:</div><div class="ql-code-block">  feed()</div></div><div class="u-warning">Wash!</div>',
    '```\nfor hen:\n  feed()\n```\n\nWash!',
  ],
  ['<p>I &lt;3 maths: a&lt;b and c&gt;d in {1, 2}</p>', 'I <3 maths: a\\<b and c>d in \\{1, 2}'],
  // markdown would hide the first line, and count on from 24
  [
    '<p>[Anna]: Hello</p><p>24. May</p><p>31. May</p><p>- she said</p>',
    '[Anna\\]: Hello\n24\\. May\n31\\. May\n\\- she said',
  ],
  // lines that only look like its own stay easy to read, and those below "~~~" stay words
  ['<p>-5 °C</p><p>1.5 kg #eggs</p><p>~~~ The sea ~~~</p>', '-5 °C\n1.5 kg #eggs\n\\~\\~~ The sea \\~\\~~'],
  ['<p>C:\\{x}</p>', 'C:\\\\\\{x}'],
  ['only words', 'only words'],
])('%s as markdown', (markup, text) => expect(turnHtmlToMarkdown(markup)).toBe(text))

test('picked medias become shortcodes in a row or below each other', () => {
  const medias = [
    {
      meta_filename_in_project: 'cat.jpg.meta.txt',
      $type: 'image',
      caption: '<p>Le chat</p><ul><li>dort</li></ul>',
    },
    { meta_filename: 'doc.pdf.meta.txt', $type: 'pdf' },
    { meta_filename: 'text', $type: 'text', $content: '<p>words</p>' },
  ] as const
  // A name within the project is written with ../ and one beside the text with ./ before it. The
  // paragraph and the list item of the caption are joined by a middle dot, because a caption has
  // to fit on one line.
  const [cat, doc] = ['(image: ../cat.jpg.meta.txt caption: Le chat · dort)', '(pdf: ./doc.pdf.meta.txt)']
  // The blank lines at the end replace the gap behind the last media, so what is written next
  // begins a paragraph of its own.
  expect(makeStringFromMedias(medias, false)).toBe(`${cat} ${doc} words\n\n`)
  expect(makeStringFromMedias(medias, true)).toBe(`${cat}\n\n${doc}\n\nwords\n\n`)
  // on the line of a photo, its signs would be shown as they are typed
  expect(makeStringFromMedias([medias[2], medias[0]], false)).toBe(`words\n\n${cat}\n\n`)
})

test.each([
  'Our hens (and one duck)',
  'class: ours',
  "l'œuf",
  'see [here](https://x.org)',
  'one "two" three',
])('the caption %s comes back whole', (caption) => {
  // These captions hold signs such as brackets, colons or apostrophes, for which the writer puts
  // double quotes around the whole. Straight quotes inside would end it early, so they become
  // curly ones, and the expected value below does the same.
  const text = makeStringFromMedias([{ meta_filename: 'a', $type: 'image', caption }], false).trim()
  const pieces = readShortcodes(text)
  // A second piece would mean that part of the caption had fallen out of the shortcode and become
  // plain text.
  expect(pieces).toHaveLength(1)
  expect(pieces).toMatchObject([
    { shortcode: { source: './a', attributes: { caption: caption.replace('"two"', '“two”') } } },
  ])
})

test('a text names its medias, each once, also those that nobody has heard of yet', () => {
  // The web address, the page break and the bare hen.jpg give no entry. Where src is given, its
  // ../fox.jpg counts instead of the name before it. The video is found inside bold words, and the
  // egg in markdown's own notation for images.
  const text = [
    '(image: ../hen.jpg)(embed: https://x.org) **(video: ./run.mp4)**',
    'words ![egg](./egg.svg "=300")\n(break: page)',
    '- (image: hen.jpg src: ../fox.jpg)\n- (pdf: hen.jpg)',
  ].join('\n\n')
  expect(listAllEmbeddedMedias(text)).toEqual([
    { meta_filename_in_project: 'hen.jpg' },
    { meta_filename: 'run.mp4' },
    { meta_filename: 'egg.svg' },
    { meta_filename_in_project: 'fox.jpg' },
  ])
})
