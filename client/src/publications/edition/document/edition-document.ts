import { lastSegment } from '#common/paths.ts'
import type { ChapterRecord, ChapterType, CoverRecord, PublicationRecord } from '#common/publications.ts'
import { t } from '@/core/i18n/index.ts'
import { markdownOf, typeOf, type Book } from './chapter-contents.ts'
import { pictureAttributes } from './figures.ts'
import { attributes, escapeMarkup } from './markup.ts'

/** A book taken apart; all markup in it may be shown as it is. */
export interface ContentNodes {
  cover?: CoverNode
  chapters: ChapterNode[]
}

export interface CoverNode {
  /** Markup. */
  title?: string
  /** Its picture, as markup. */
  image?: string
  layout_mode: string
}

export interface ChapterNode {
  title: string
  meta_filename: string
  starts_on_page: string
  column_count: number
  section_type: ChapterType
  /** Markup. It is made when it is first read. */
  readonly content: string
}

export const coverFileOf = ({ $files }: PublicationRecord) =>
  $files?.find(({ cover_type }) => cover_type === 'front') as CoverRecord | undefined

export function parseCover(book: Book): CoverNode | undefined {
  const file = coverFileOf(book.publication)
  if (!file || (!file.$content?.trim() && !file.source_medias?.length)) return undefined
  const [source_media] = file.source_medias ?? []
  const media = source_media && book.find(source_media)
  return {
    title: file.$content?.trim() ? markdownOf(file.$content, undefined, book) : undefined,
    image: media && media.$status !== 'missing' ? `<img${pictureAttributes(media)} />` : undefined,
    layout_mode: file.cover_layout_mode || 'normal',
  }
}

export function chapterNode(
  chapter: ChapterRecord,
  contentOf: (chapter: ChapterRecord) => string,
): ChapterNode {
  const section_type = typeOf(chapter)
  const fills_pages = section_type === 'gallery' || section_type === 'grid'
  return {
    title: chapter.section_title ?? '',
    meta_filename: lastSegment(chapter.$path),
    starts_on_page: chapter.section_starts_on_page || (fills_pages ? 'page' : 'in_flow'),
    column_count: Number(chapter.column_count) || 1,
    section_type,
    get content() {
      return contentOf(chapter)
    },
  }
}

/** The whole book as one document: the cover, then each chapter in a section of its own. */
export const documentOf = (nodes: ContentNodes): string =>
  markupOf(nodes)
    .map(({ html }) => html)
    .join('\n\n')

/** The same in its parts. */
export const markupOf = ({ cover, chapters }: ContentNodes) => [
  ...(cover ? [{ key: 'cover', html: coverMarkup(cover) }] : []),
  ...chapters.map((chapter) => ({ key: chapter.meta_filename, html: chapterMarkup(chapter) })),
]

function coverMarkup({ title, image, layout_mode }: CoverNode) {
  return [
    `<!-- ${escapeMarkup(t('cover'))} -->`,
    `<section${attributes({ class: 'cover', id: 'cover', 'data-layout-mode': layout_mode })}>`,
    title && `<hgroup class="coverTitle">${title}</hgroup>`,
    image && `<div class="coverImage">${image}</div>`,
    '</section>',
  ]
    .filter(Boolean)
    .join('\n')
}

function chapterMarkup({
  title,
  meta_filename,
  starts_on_page,
  column_count,
  section_type,
  content,
}: ChapterNode) {
  const is_grid = section_type === 'grid'
  const has_heading = title && !is_grid && section_type !== 'gallery'
  const named = {
    'data-starts-on-page': starts_on_page,
    'data-chapter-meta-filename': meta_filename,
    'data-chapter-title': title,
    'data-chapter-type': section_type,
  }
  const box = {
    class: is_grid ? 'chapterContent grid' : 'chapterContent',
    style: `--column-count: ${column_count}`,
  }
  return [
    `<!-- ${escapeMarkup(title)} -->`,
    `<section class="chapter"${attributes(named)}>`,
    has_heading && `<h1 class="chapterTitle" dir="auto">${escapeMarkup(title)}</h1>`,
    content && `<div${attributes(box)}>${content}</div>`,
    '</section>',
  ]
    .filter(Boolean)
    .join('\n')
}
