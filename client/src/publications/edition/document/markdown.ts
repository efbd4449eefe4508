import createParser, { type Env, type Token } from 'markdown-it'
import addAttributes from 'markdown-it-attrs'
import addSpans from 'markdown-it-bracketed-spans'
import addLinkAttributes from 'markdown-it-link-attributes'
import type { FileRecord } from '#common/records.ts'
import { highlight } from './highlight.ts'
import { renderMedia, type Figure, type ViewMode } from './figures.ts'
import { sanitizeText } from './sanitize-text.ts'
import { cscMarkdownPlugin } from './shortcode-plugin.ts'

/** What a text needs to know of the book in which it stands. */
export interface TextContext {
  view_mode: ViewMode
  /** The media that the text names so. */
  getMediaSrc: (source: string) => FileRecord | undefined
}

const contextOf = (env?: Env) => env!.context as TextContext

const renderFigure = (figure: Figure, env?: Env) => {
  const { html, is_missing } = renderMedia(figure, contextOf(env))
  return is_missing ? undefined : html
}

const parser = createParser({ html: true, breaks: true, linkify: true, typographer: true, highlight })
  .use(addLinkAttributes, {
    matcher: (address: string) => /^https?:\/\//.test(address),
    attrs: { target: '_blank', rel: 'noopener', class: 'link-external' },
  })
  .use(cscMarkdownPlugin, renderFigure)
  .use(addSpans)
  .use(addAttributes)

const renderImage = parser.renderer.rules.image!
parser.renderer.rules.image = (tokens, place, options, env, renderer) => {
  const image = tokens[place]!
  const source = String(image.attrGet('src') ?? '')
  if (!source) return renderImage(tokens, place, options, env, renderer)
  const figure = { source, alt: image.content, title: String(image.attrGet('title') ?? '') }
  return renderMedia(figure, contextOf(env)).html
}

/** "3. May" and "7. May" are no third and fourth item; only those that all have the same number are counted. */
parser.renderer.rules.ordered_list_open = (tokens, place, options, _env, renderer) => {
  const { level } = tokens[place]!
  const items: Token[] = []
  for (let next = place + 1; tokens[next]!.level > level; next++)
    if (tokens[next]!.type === 'list_item_open' && tokens[next]!.level === level + 1)
      items.push(tokens[next]!)
  if (items.some(({ info }) => info !== items[0]!.info))
    for (const item of items) item.attrSet('value', item.info)
  return renderer.renderToken(tokens, place, options)
}

/** The markup of a text that was written in the markdown of books. */
export const parseMarkdown = (text: string, context: TextContext): string =>
  sanitizeText(parser.render(text, { context }))
