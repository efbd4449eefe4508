import type { FileRecord, SourceMedia } from '#common/records.ts'
import { markupOf } from '@/text/stored-markup.ts'

/** What the editor shows as a line of its own. */
const LINES = 'p, h1, h2, h3, h4, h5, h6, li, blockquote, pre, tr, .ql-code-block-container, .u-warning'
/** It stands before and behind a program: with blanks before each line, that would become part of a list above it. */
const FENCE = '```'
const CODE = `${FENCE}\n`
const ROW = '| '

/** The words of a formatted text, line by line, and what markdown writes before each. */
function linesOf(markup: string): { sign: string; words: string }[] {
  // Nothing in it runs or loads.
  const { body } = new DOMParser().parseFromString(markupOf(markup), 'text/html')
  for (const link of body.querySelectorAll<HTMLAnchorElement>('a[href]'))
    link.replaceWith(`[${link.textContent}](${link.getAttribute('href')})`)
  for (const line of body.querySelectorAll('.ql-code-block')) line.append('\n')
  const lines = [...body.querySelectorAll(LINES)].filter((line) => !line.querySelector(LINES))
  if (!lines.length) return [{ sign: '', words: wordsOf(body) }]
  return lines.map((line) => {
    const sign = signOf(line)
    if (sign === CODE) return { sign, words: line.textContent.trimEnd() }
    const cells = sign === ROW && [...line.children].map((cell) => wordsOf(cell).replaceAll('|', '\\|'))
    return { sign, words: cells ? cells.join(' | ') : wordsOf(line) }
  })
}

/**
 * Markdown would swallow the stars of "2*3*4", and the words between the signs of "a<b and c>d" and "{1, 2}". Of lines that
 * begin like its own, it would hide "[Anna]: Hello", and number "24. December" and "31. December" one after the other.
 */
const wordsOf = (line: Element) =>
  line.textContent
    .trim()
    .replace(/[\\*{`]|<(?=[a-z/!?])|\](?=:)|~(?=~)/gi, '\\$&')
    .replace(/^(\d*)(?=([.)]|[-+#=_]+)(\s|$)|>)/, '$1\\')

/** The words of a formatted text, with its headings, lists, tables and links as markdown writes them. */
export function turnHtmlToMarkdown(markup: string): string {
  let text = ''
  let former: string | undefined
  for (const { sign, words } of linesOf(markup)) {
    // A line that follows one of another kind would become part of it.
    if (former !== undefined) text += former === sign ? '\n' : '\n\n'
    text += sign + words
    if (sign === CODE) text += `\n${FENCE}`
    if (sign === ROW && former !== sign) text += `\n|${'---|'.repeat(words.split(' | ').length)}`
    former = sign
  }
  return text
}

function signOf(line: Element) {
  if (line.matches('tr')) return ROW
  if (line.matches('pre, .ql-code-block-container')) return CODE
  if (/^H\d$/.test(line.tagName)) return `${'#'.repeat(Number(line.tagName[1]))} `
  if (line.closest('blockquote')) return '> '
  const item = line.closest('li')
  if (!item) return ''
  return item.closest('ol') && item.getAttribute('data-list') !== 'bullet' ? '1. ' : '- '
}

/** A media that goes into a text: how the text names it, and what the library knows of it. */
export type PickedMedia = SourceMedia &
  Pick<FileRecord, '$type' | '$content' | 'caption'> & { content_type?: string }

const PLAYED = ['image', 'video', 'audio', 'pdf']

/** What to write into a text so that it shows these medias, in a row or one after the other. */
export function makeStringFromMedias(medias: readonly PickedMedia[], on_new_line: boolean): string {
  // a photo on the last line of a text would show that as it is typed, or become a part of its table or code
  const gap = ({ $type }: PickedMedia) => (on_new_line || $type === 'text' ? '\n\n' : ' ')
  const text = medias.map((media) => textOf(media) + gap(media)).join('')
  return text && `${text.trimEnd()}\n\n`
}

function textOf({ $type = 'other', $content = '', caption = '', content_type, ...reference }: PickedMedia) {
  if ($type === 'text') return content_type === 'markdown' ? $content : turnHtmlToMarkdown($content)
  if (!PLAYED.includes($type)) throw new Error(`Unknown media type: ${$type}`)
  const { meta_filename, meta_filename_in_project } = reference
  const source = meta_filename_in_project ? `../${meta_filename_in_project}` : `./${meta_filename}`
  const lines = linesOf(caption).map(({ words }) => words)
  const words = lines.join('\n').trim().replace(/\n+/g, ' · ')
  return `(${$type}: ${source}${words && ` caption: ${quoted(words)}`})`
}

/** Some signs would end a caption; between double quotes they don't. */
function quoted(caption: string) {
  if (/^[\p{L}\p{M}\p{N}\s,.·]*$/u.test(caption)) return caption
  return `"${caption.replace(/"([^"]*)"/g, '“$1”').replaceAll('"', '”')}"`
}
