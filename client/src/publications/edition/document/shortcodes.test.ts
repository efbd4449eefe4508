/*
 * Runs whole texts through a markdown parser with the shortcode plugin and compares the exact
 * markup, so reading, tokens and figures are tested together. No media has a record here: web
 * addresses are drawn from the address alone, and any other name gives the error figure. The
 * tables cover placement, captions, prose that only resembles a shortcode, and very long lines.
 */
import createParser from 'markdown-it'
import { expect, test } from 'vitest'
import { renderMedia } from './figures.ts'
import { cscMarkdownPlugin } from './shortcode-plugin.ts'

/**
 * Markup in texts is off by default, which is why `<hen>` comes out escaped below.
 */
const parser = createParser()
cscMarkdownPlugin(parser, (figure) => {
  const { html, is_missing } = renderMedia(figure, { getMediaSrc: () => undefined })
  return is_missing ? undefined : html
})

const url = 'https://x.org/hen.jpg'
const picture = `<img src="${url}" />`
const figure = `<figure class="media media-image">${picture}</figure>`
const captioned = (caption: string) =>
  `<figure class="media media-image">${picture}\n<figcaption class="mediaCaption"><span>${caption}</span></figcaption></figure>`

// Line breaks count in the comparison. A paragraph before a shortcode holds a `text` token instead
// of an inline one, so markdown-it breaks the line after its `<p>`.
test.each([
  ['a line of its own', `(image: ${url})`, figure],
  [
    'a film',
    '(video: https://x.org/a.mp4)',
    '<figure class="media media-video"><video src="https://x.org/a.mp4" controls></video></figure>',
  ],
  [
    'between a heading and a text',
    `# Hens\n(image: ${url})\n**red**`,
    `<h1>Hens</h1>\n${figure}<p><strong>red</strong></p>\n`,
  ],
  ['after the line of a paragraph', `one\ntwo (image: ${url})`, `<p>one</p>\n<p>\ntwo</p>\n${figure}`],
  ['before a word', `(image: ${url}) *red*`, `${figure}<p><em>red</em></p>\n`],
  [
    'after a word, with classes',
    `<hen> (image: ${url} class: big red)`,
    `<p>\n&lt;hen&gt;</p>\n${figure.replace('media ', 'media big red ')}`,
  ],
  [
    'side by side',
    `(image: ${url})(image: ${url})`,
    `<div class="media-container">\n${figure}${figure}</div>\n`,
  ],
  ['a break', '(break: page)', '<div class="break break-page"></div>\n'],
  ['nothing but a caption', '(image:  caption: a)', ''],
  ['a source that gives way to another', `(image: a.jpg src: ${url})`, figure],
  [
    'a media that is not there',
    '(image: gone.jpg class: big)',
    '<figure class="media media-error"><i>\u26A0\uFE0F Media not found</i></figure>',
  ],
  [
    'a size',
    `(image: ${url} caption: a width: 100 height: 2cm)`,
    captioned('a').replace(' /', ' style="--media-width: 100; --media-height: 2cm" /'),
  ],
  [
    'a size that breaks out',
    `(image: ${url} width: 1"><b>")`,
    figure.replace(' /', ' style="--media-width: 1&#34;&#62;&#60;b&#62;&#34;" /'),
  ],
])('%s', (_what, text, markup) => {
  expect(parser.render(text)).toBe(markup)
})

// In `":)"` the parenthesis stands between quotes and is matched apart from those outside, so the
// shortcode ends at the last one and the caption stays whole.
test.each([
  ['Our hens, red and brown.', 'Our hens, red and brown.'],
  ['"Seen (twice): a link [here](https://x.org)"', 'Seen (twice): a link <a href="https://x.org">here</a>'],
  ["'Seen: twice'", 'Seen: twice'],
  ["l'oeuf d''or", "l'oeuf d'or"],
  ['Seen (twice) float: left', 'Seen (twice)'],
  ['":)"', ':)'],
])('the caption %s', (typed, shown) => {
  // One row ends its caption with a `float` attribute. Its class is taken out so that all rows
  // share one expected figure.
  expect(parser.render(`(image: ${url} caption: ${typed})`).replace(' float-left', '')).toBe(captioned(shown))
})

// Each misses one condition: a blank after the colon, something before the closing parenthesis, a
// known tag in lower case, or the closing itself.
test.each([
  '(image:)',
  '(image: )',
  `(image ${url})`,
  'a (word)',
  '((a) (b))',
  '(2 + 3) * 4',
  '(note: a) b',
  '(Image: a)',
  '(image: a',
])('%s is prose', (text) => expect(parser.render(text)).toBe(`<p>${text}</p>\n`))

test.each(['(image: ', ' '])('a line with a hundred thousand times "%s" keeps nobody waiting', (words) => {
  // With `(image: ` repeated, the single closing parenthesis belongs to the innermost opening, so
  // only `(image: b)` is a shortcode and all before it is text. With blanks, the whole line is one
  // shortcode with a very long source.
  const line = `(image: a${words.repeat(100_000)}b)`
  expect(parser.render(line)).toContain('Media not found')
})
