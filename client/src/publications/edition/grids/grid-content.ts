/*
 * Writes a grid chapter as HTML, one cell for each area. For every area it finds the media, works
 * out the place on the grid and renders a text, a picture, a notice or nothing. The letter and the
 * chain index go into data attributes, by which handleAllChains in text-flow.ts later gathers the
 * cells of a chain and runs the text through them. Here the whole text stands in the cell that
 * names it, and the cells that continue it stay empty.
 */
import type { ChapterRecord, GridArea } from '#common/publications.ts'
import type { FileRecord } from '#common/records.ts'
import { t } from '@/core/i18n/index.ts'
import { markdownOf, type Book } from '../document/chapter-contents.ts'
import { pictureAttributes } from '../document/figures.ts'
import { attributes, escapeMarkup } from '../document/markup.ts'
import { chainOf, clampAreaToBounds, gridSizeOf, readAreaId, type GridSize } from './areas.ts'

/** A grid chapter as markup: a cell for each area. */
export function gridOf(chapter: ChapterRecord, book: Book): string {
  const areas = chapter.grid_areas ?? []
  if (!areas.length) return `<div class="grid"><i>${escapeMarkup(t('no_areas_defined'))}</i></div>`
  const size = gridSizeOf(chapter)
  const style = `--col-count: ${size.columns}; --row-count: ${size.rows}`
  const cells = areas.map((area) => cellOf(area, chapter, size, book))
  return `<div${attributes({ class: 'grid-content', style })}>${cells.join('\n')}</div>`
}

function cellOf(area: GridArea, chapter: ChapterRecord, size: GridSize, book: Book) {
  const media = mediaOf(area, chapter, book)
  const { letter, chain_index } = readAreaId(area.id)
  // The area is part of its own chain, so only one with another id makes it chained.
  const is_chained = chainOf(letter, chapter.grid_areas!).some(({ id }) => id !== area.id)
  // Attributes with an undefined value are left out, while an index of 0 is written. A text that
  // stands alone gets its index too: text-flow.ts selects cells by this attribute, and would
  // otherwise never warn that the text is too long.
  const cell = attributes({
    class: 'grid-cell',
    'data-grid-area-id': letter,
    'data-grid-area-type': media?.$type,
    'data-grid-area-is-chain-index': is_chained || media?.$type === 'text' ? chain_index : undefined,
    style: placeOf(area, size),
    // On the web its text is scrolled, by keys too.
    tabindex: media?.$type === 'text' && book.view_mode === 'web' ? 0 : undefined,
  })
  return `<div${cell}>${contentOf(area, media, book)}</div>`
}

/**
 * CSS wants both starts before both ends. On four columns, an area at columns 5 to 7 and rows 1 to
 * 2 gives "1 / 4 / 2 / 5".
 */
function placeOf(area: GridArea, size: GridSize) {
  const { column_start, column_end, row_start, row_end } = clampAreaToBounds(area, size)
  return `grid-area: ${row_start} / ${column_start} / ${row_end} / ${column_end}`
}

/** Pages for readers don't hold the project: there, the chapter's list has the records beside the names. */
function mediaOf({ source_medias }: GridArea, chapter: ChapterRecord, { find }: Book) {
  const source_media = source_medias?.[0]
  if (!source_media) return undefined
  const { meta_filename_in_project: name } = source_media
  const beside = chapter.source_medias?.find(
    ({ meta_filename_in_project }) => meta_filename_in_project === name,
  )
  // The name is checked because, without one, the search above would match any entry of the list
  // that has no project name either.
  return find(source_media) ?? (name ? beside?._media : undefined)
}

/**
 * The order of the checks matters: an area without a source is empty by choice and shows nothing,
 * whereas one whose source can't be found gets a notice. Medias that are neither text nor image
 * leave the cell empty.
 */
function contentOf(area: GridArea, media: FileRecord | undefined, book: Book) {
  if (!area.source_medias?.length) return ''
  if (!media || media.$status === 'missing')
    return `<div class="u-instructions media-missing">${escapeMarkup(t('source_media_missing'))}</div>`
  if (media.$type === 'text') return markdownOf(media.$content ?? '', media.source_medias, book)
  if (media.$type !== 'image') return ''
  // Whatever isn't "contain" fills the cell, also when nothing was chosen.
  const fit = area.objectFit === 'contain' ? 'contain' : 'cover'
  const position = area.objectPosition || 'center'
  const style = `width: 100%; height: 100%; object-fit: ${fit}; object-position: ${position}`
  return `<img${pictureAttributes(media)}${attributes({ style })} />`
}
