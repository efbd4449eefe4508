import type { FileRecord, SourceMedia } from '#common/records.ts'
import { markupOf } from '@/text/stored-markup.ts'

const BLOCKS = 'p, h1, h2, h3, h4, h5, h6, li, blockquote, pre'

/** The words of a formatted text, with its headings, list items and links as markdown writes them. */
export function turnHtmlToMarkdown(markup: string): string {
  // Nothing in it runs or loads.
  const { body } = new DOMParser().parseFromString(markupOf(markup), 'text/html')
  for (const link of body.querySelectorAll<HTMLAnchorElement>('a[href]'))
    link.replaceWith(`[${link.textContent}](${link.getAttribute('href')})`)
  const blocks = [...body.querySelectorAll(BLOCKS)].filter((block) => !block.querySelector(BLOCKS))
  if (!blocks.length) return body.textContent.trim()
  let text = ''
  let former: string | undefined
  for (const block of blocks) {
    const sign = signOf(block)
    // A line that follows one of another kind would become part of it.
    if (former !== undefined) text += former === sign ? '\n' : '\n\n'
    text += sign + block.textContent.trim()
    former = sign
  }
  return text
}

function signOf(block: Element) {
  if (/^H\d$/.test(block.tagName)) return `${'#'.repeat(Number(block.tagName[1]))} `
  if (block.closest('blockquote')) return '> '
  const item = block.closest('li')
  if (!item) return ''
  return item.closest('ol') && item.getAttribute('data-list') !== 'bullet' ? '1. ' : '- '
}

/** A media that goes into a text: how the text names it, and what the library knows of it. */
export type PickedMedia = SourceMedia &
  Pick<FileRecord, '$type' | '$content' | 'caption'> & { content_type?: string }

const PLAYED = ['image', 'video', 'audio', 'pdf']

/** What to write into a text so that it shows these medias, in a row or one after the other. */
export function makeStringFromMedias(medias: readonly PickedMedia[], on_new_line: boolean): string {
  return medias.length ? `${medias.map(textOf).join(on_new_line ? '\n\n' : ' ')}\n\n` : ''
}

function textOf({ $type = 'other', $content = '', caption = '', content_type, ...reference }: PickedMedia) {
  if ($type === 'text') return content_type === 'markdown' ? $content : turnHtmlToMarkdown($content)
  if (!PLAYED.includes($type)) throw new Error(`Unknown media type: ${$type}`)
  const { meta_filename, meta_filename_in_project } = reference
  const source = meta_filename_in_project ? `../${meta_filename_in_project}` : `./${meta_filename}`
  const words = turnHtmlToMarkdown(caption).trim().replace(/\n+/g, ' · ')
  return `(${$type}: ${source}${words && ` caption: ${quoted(words)}`})`
}

/** Some signs would end a caption; between double quotes they don't. */
function quoted(caption: string) {
  if (/^[\p{L}\p{M}\p{N}\s,.·]*$/u.test(caption)) return caption
  return `"${caption.replace(/"([^"]*)"/g, '“$1”').replaceAll('"', '”')}"`
}
