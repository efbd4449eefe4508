import type { MetaFilename } from '#common/publications.ts'
import { t } from '@/core/i18n/index.ts'
import type { IncompletePart } from '../book/incomplete-parts.ts'

/** A cell of a grid whose text doesn't fit, nor into those after it. */
export interface Overflow {
  chapter: MetaFilename
  cell_id: string
}

/** What didn't come out right when the pages were laid out. */
export interface LayoutFaults {
  overflows: Overflow[]
  incomplete: IncompletePart[]
  /** The selectors of styles that the pages had to be laid out without. */
  unreadable: string[]
}

export const findOverflows = (book: HTMLElement): Overflow[] =>
  [...book.querySelectorAll<HTMLElement>('.has--textOverflow')].flatMap((cell) => {
    const { gridAreaId = '?', gridAreaIsChainIndex: chain_index } = cell.dataset
    const chapter = cell.closest<HTMLElement>('.chapter')?.dataset.chapterMetaFilename
    return chapter ? { chapter, cell_id: `${gridAreaId}${Number(chain_index) || ''}` } : []
  })

/** Says why it can't be printed, and what helps. */
export function explainIncomplete(
  { chapter, chapter_number, what }: IncompletePart,
  overflows: Overflow[] = [],
) {
  const area = overflows.find((overflow) => overflow.chapter === chapter)
  const error_detail = area
    ? t('edition_error_full_area', { ...area })
    : t('edition_error_incomplete', { what: shorten(what) })
  return chapter_number
    ? t('edition_error_on_chapter', { chapter_number, error_detail })
    : t('edition_error_on_cover', { error_detail })
}

const LONGEST = 40
/** Some words are too long for any page. */
const shorten = (word: string) =>
  (word.length > LONGEST ? `${word.slice(0, LONGEST)}…` : word) || t('unknown_media_reference')
