/*
 * Turns lines with shortcodes into tokens of markdown-it, and those tokens into markup. While
 * parsing, a block rule splits one line into pieces and pushes a `csc` token for each shortcode,
 * with the whole shortcode in `meta`. While rendering, that shortcode becomes a figure for the
 * `renderFigure` callback. A caller that only parses can leave the callback out.
 */
import type { Env, MarkdownIt, StateBlock, Token } from 'markdown-it'
import type { Figure } from './figures.ts'
import { attributes } from './markup.ts'
import { hasShortcode, readShortcodes, type Piece, type Shortcode } from './shortcodes.ts'

/** Gives the markup of a figure, or nothing when its media can't be found. */
export type RenderFigure = (figure: Figure, env?: Env) => string | undefined

export const isShortcode = (token: Token) => token.type === 'csc'
export const shortcodeOf = (token: Token) => token.meta as unknown as Shortcode

/** Teaches markdown the shortcodes that place medias and page breaks. */
export function cscMarkdownPlugin(parser: MarkdownIt, renderFigure: RenderFigure = () => undefined) {
  // `alt` lets a shortcode interrupt these blocks. Without `paragraph`, one on the second line of
  // a paragraph would be swallowed as its text.
  parser.block.ruler.before('paragraph', 'csc', readLine, {
    alt: ['paragraph', 'reference', 'blockquote', 'list'],
  })
  parser.renderer.rules.csc = (tokens, place, _options, env) =>
    renderShortcode(shortcodeOf(tokens[place]!), { parser, renderFigure, env })
}

function readLine(state: StateBlock, number: number, _last: number, only_asks: boolean) {
  const line = state.src.slice(state.bMarks[number]! + state.tShift[number]!, state.eMarks[number])
  // Markdown-it asks this way whether the line ends the block before it; no token may be pushed
  // then.
  if (only_asks) return hasShortcode(line)
  const pieces = readShortcodes(line)
  if (!pieces) return false

  const push = (type: string, tag: string, nesting: -1 | 0 | 1) =>
    Object.assign(state.push(type, tag, nesting), { map: [number, number + 1] })
  const isFigure = (piece?: Piece) => piece !== undefined && 'shortcode' in piece
  const first = pieces.findIndex(isFigure)
  const last = pieces.findLastIndex(isFigure)
  // Only the piece right after the first shortcode decides. `(image: a) and (image: b)` gets no
  // container, as a text stands between them.
  const are_in_a_row = isFigure(pieces[first + 1])
  for (const [place, piece] of pieces.entries()) {
    if (place === first && are_in_a_row) push('container_open', 'div', 1).attrSet('class', 'media-container')
    if ('shortcode' in piece) {
      const { tag, source, markup, attributes } = piece.shortcode
      const attrs = Object.entries(attributes)
      Object.assign(push('csc', tag, 0), { content: source, markup, attrs, meta: piece.shortcode })
    } else {
      push('paragraph_open', 'p', 1)
      // Only what follows the last shortcode is written like any other paragraph.
      const text = push(place > last ? 'inline' : 'text', '', 0)
      // Markdown-it fills the empty `children` later with its inline rules. A `text` token is only
      // escaped, so `**red**` before a shortcode keeps its asterisks.
      Object.assign(text, { content: piece.text, children: place > last ? [] : null })
      push('paragraph_close', 'p', -1)
    }
    if (place === last && are_in_a_row) push('container_close', 'div', -1)
  }
  // A rule that returns true must move past what it read, or the parser would meet the same line
  // again.
  state.line = number + 1
  return true
}

const NOT_FOUND = '<figure class="media media-error"><i>\u26A0\uFE0F Media not found</i></figure>'

function renderShortcode(
  { tag, source, attributes: given }: Shortcode,
  { parser, renderFigure, env }: { parser: MarkdownIt; renderFigure: RenderFigure; env?: Env },
) {
  // This tests the leading source, while the figure below takes `src`, which an attribute may have
  // replaced.
  if (!source) return ''
  if (tag === 'break') return `<div${attributes({ class: `break break-${source}` })}></div>\n`
  const { src, caption = '', width, height, title, size, class: names = '', float } = given
  // A doubled apostrophe stands for one: `d''or` becomes `d'or`.
  const alt = caption.replaceAll("''", "'")
  const classes = [...names.split(/\s+/).filter(Boolean), ...(float ? [`float-${float}`] : [])]
  const figure = {
    source: src!,
    alt,
    caption: parser.renderInline(alt, env),
    width,
    height,
    title,
    size,
    tag,
    classes,
  }
  return renderFigure(figure, env) ?? NOT_FOUND
}
