import type { PublicationRecord } from '#common/publications.ts'
import { api } from '@/core/api.ts'
import type { Instructions } from '@/core/api/tasks.ts'
import { language, t } from '@/core/i18n/index.ts'
import type { Pane } from '@/projects/panes/pane-list.ts'

export type DocumentType = 'pdf' | 'png' | 'webpage'

/** What is printed as one sheet: a page, or two that face each other. */
export interface Sheets {
  are_spreads: boolean
  count: number
  /** The one that is open, counted from 1. */
  current?: number
}

const paper = { page_width: 210, page_height: 297 }

/** Nothing for publications that have no pages. */
export function sheetsOf(publication: PublicationRecord, pane_infos: Partial<Pane> = {}): Sheets | undefined {
  const { template, pages = [], page_spreads, number_of_book_pages = 0 } = publication
  if (template === 'edition') return { are_spreads: false, count: number_of_book_pages }
  if (template !== 'page_by_page') return undefined
  const place = pages.findIndex(({ id }) => id === pane_infos.page_id)
  const is_open = place !== -1
  if (page_spreads !== true)
    return { are_spreads: false, count: pages.length, current: is_open ? place + 1 : undefined }
  // The first page stands alone.
  const spreadAt = (place: number) => Math.floor((place + 1) / 2) + 1
  return {
    are_spreads: true,
    count: spreadAt(pages.length - 1),
    current: is_open ? spreadAt(place) : undefined,
  }
}

/** What the server needs to know to make a document of a publication. */
export function exportInstructions({
  publication,
  pane_infos = {},
  recipe,
  page,
}: {
  publication: PublicationRecord
  pane_infos?: Partial<Pane>
  recipe: DocumentType
  /** A number, or a text such as `2-5`; absent for all. */
  page?: number | string
}): Instructions {
  const { template, title, page_spreads, page_width, page_height, layout_mode } = publication
  const width = page_width || paper.page_width
  const author = api.tokenpath.token_path
  const own: Partial<Record<string, Instructions>> = {
    edition: { view_mode: 'book', style: pane_infos.style },
    cartography: { display: 'all', view: pane_infos.view },
  }
  return {
    recipe,
    language: language.value,
    page_width: page_spreads === true ? width * 2 : width,
    page_height: page_height || paper.page_height,
    layout_mode: recipe === 'webpage' ? 'screen' : layout_mode || 'print',
    suggested_file_name: title,
    additional_meta: {
      $origin: 'publish',
      $credits: t('created_by_publication', { publication_title: title ?? '' }),
      ...(author && { $authors: [author] }),
    },
    ...(page !== undefined && { page }),
    ...own[template ?? ''],
  }
}
