import createParser from 'markdown-it'
import type { SourceMedia } from '#common/records.ts'
import { sourceKey } from '@/core/medias/source-medias.ts'
import { referenceOf } from './references.ts'
import { cscMarkdownPlugin, isShortcode, shortcodeOf } from './shortcode-plugin.ts'
import type { Tag } from './shortcodes.ts'

const parser = createParser()
cscMarkdownPlugin(parser)

/** How a text names a media: with a shortcode, or as markdown does for pictures. */
export interface Mention {
  tag?: Tag
  source: string
}

export function mentionsIn(text: string): Mention[] {
  return parser.parse(text, {}).flatMap((token): Mention[] => {
    if (isShortcode(token))
      return token.tag === 'break'
        ? []
        : [{ tag: token.tag as Tag, source: shortcodeOf(token).attributes.src! }]
    const images = token.children?.filter(({ type }) => type === 'image') ?? []
    return images.map((image) => ({ source: String(image.attrGet('src')) }))
  })
}

/**
 * Every media that a text names, each once, in their order. Pages for readers get their records by this list, so it also
 * holds those of which this page hasn't heard yet.
 */
export function listAllEmbeddedMedias(text: string): SourceMedia[] {
  const references = mentionsIn(text)
    .filter(({ tag }) => tag !== 'embed')
    .map(({ source }) => referenceOf(source))
    .filter((reference) => reference !== undefined)
  return [...new Map(references.map((reference) => [sourceKey(reference), reference])).values()]
}
