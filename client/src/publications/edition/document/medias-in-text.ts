import createParser from 'markdown-it'
import type { SourceMedia } from '#common/records.ts'
import { sourceKey } from '@/core/medias/source-medias.ts'
import { referenceOf } from './references.ts'
import { cscMarkdownPlugin, isShortcode, shortcodeOf } from './shortcode-plugin.ts'

const parser = createParser()
cscMarkdownPlugin(parser)

const SHOWN = ['image', 'video', 'audio', 'pdf']

/**
 * Every media that a text names, each once, in their order. Pages for readers get their records by this list, so it also
 * holds those of which this page hasn't heard yet.
 */
export function listAllEmbeddedMedias(text: string): SourceMedia[] {
  const sources = parser.parse(text, {}).flatMap((token): string | string[] => {
    if (isShortcode(token)) return SHOWN.includes(token.tag) ? shortcodeOf(token).attributes.src! : []
    const images = token.children?.filter(({ type }) => type === 'image') ?? []
    return images.map((image) => String(image.attrGet('src')))
  })
  const references = sources.map(referenceOf).filter((reference) => reference !== undefined)
  return [...new Map(references.map((reference) => [sourceKey(reference), reference])).values()]
}
