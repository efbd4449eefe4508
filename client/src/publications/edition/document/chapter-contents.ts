import type { ChapterRecord, ChapterType, PublicationRecord } from '#common/publications.ts'
import type { FileRecord, SourceMedia } from '#common/records.ts'
import { t } from '@/core/i18n/index.ts'
import { lastSegment } from '#common/paths.ts'
import { getModulesForSection } from '../../structure/lookups.ts'
import { gridOf } from '../grids/grid-content.ts'
import { pictureAttributes, type ViewMode } from './figures.ts'
import { parseMarkdown } from './markdown.ts'
import { attributes, escapeMarkup } from './markup.ts'
import { findNamedMedia, type FindMedia } from './references.ts'
import { sanitizeText } from './sanitize-text.ts'

/** The book that is being built. */
export interface Book {
  publication: PublicationRecord
  view_mode: ViewMode
  find: FindMedia
}

/** The content of each type of chapter as markup. */
const contents: Record<ChapterType, (chapter: ChapterRecord, book: Book) => string> = {
  text: textOf,
  gallery: galleryOf,
  grid: gridOf,
  story: storyOf,
}

export const typeOf = ({ section_type }: ChapterRecord): ChapterType => section_type || 'text'

export const contentOf = (chapter: ChapterRecord, book: Book): string =>
  contents[typeOf(chapter)]?.(chapter, book) ?? ''

/** Markdown as it is shown in a book; `beside` it lie the records of the medias that it names. */
export const markdownOf = (
  text: string,
  beside: readonly SourceMedia[] | undefined,
  { view_mode, find }: Book,
) => parseMarkdown(text, { view_mode, getMediaSrc: (source) => findNamedMedia({ source, beside, find }) })

/** The file that holds a text chapter's text. */
export const mainTextOf = ({ $files, $path }: PublicationRecord, { main_text_meta }: ChapterRecord) =>
  main_text_meta ? $files?.find((file) => file.$path === `${$path}/${main_text_meta}`) : undefined

function textOf({ main_text_meta, source_medias }: ChapterRecord, book: Book) {
  const file = main_text_meta && book.find({ meta_filename: main_text_meta })
  if (!file || !file.$content?.trim()) return ''
  return file.content_type === 'markdown'
    ? markdownOf(file.$content, source_medias, book)
    : sanitizeText(file.$content)
}

const notice = (text: string) => `<i>${escapeMarkup(text)}</i>`

function galleryOf({ source_medias = [] }: ChapterRecord, { find }: Book) {
  if (!source_medias.length) return `<div class="gallery">${notice(t('no_media_selected'))}</div>`
  const figures = source_medias.flatMap((source_media) => {
    const media = find(source_media)
    if (!media) return []
    return media.$status === 'missing'
      ? `<figure class="media gallery--item media-missing">${notice(t('source_media_missing'))}</figure>`
      : `<figure class="media gallery--item"><img${pictureAttributes(media)} /></figure>`
  })
  const content = attributes({ class: 'gallery-content', 'data-number-of-medias': figures.length })
  return `<div class="gallery"><div${content}>${figures.join('')}</div></div>`
}

const PLAYED = ['image', 'video', 'audio', 'pdf']

/** The modules of a story become a text of the book: their texts as they are, their medias as shortcodes. */
function storyOf(chapter: ChapterRecord, book: Book) {
  const modules = getModulesForSection({ publication: book.publication, section: chapter })
  const entries = modules.map(({ _module }) => _module.source_medias ?? [])
  const text = entries.map((medias) => lineOf(medias, book.find)).join('\n\n')
  return markdownOf(text, entries.flat(), book)
}

function lineOf(entries: readonly SourceMedia[], find: FindMedia) {
  let line = ''
  for (const entry of entries) {
    const media = find(entry)
    if (media?.$type === 'text') line += `${line && '\n\n'}${media.$content ?? ''}\n\n`
    else if (media?.$type && PLAYED.includes(media.$type)) line += `(${media.$type}: ${nameOf(entry, media)})`
  }
  return line
}

const nameOf = ({ meta_filename, meta_filename_in_project }: SourceMedia, { $path }: FileRecord) =>
  meta_filename ? `./${meta_filename}` : (meta_filename_in_project ?? lastSegment($path))
