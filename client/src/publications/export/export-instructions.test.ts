/*
 * Checks on how many sheets a publication is printed, which of them is open, and what the server
 * is told when a document of it is made. Plain records go straight into `sheetsOf` and
 * `exportInstructions`, and no request is sent. The cases share one poster of four pages and
 * spread it into variants, so none of them changes it for the next.
 */
import { expect, test } from 'vitest'
import type { PublicationRecord } from '#common/publications.ts'
import { exportInstructions, sheetsOf } from './export-instructions.ts'

const pages = ['a', 'b', 'c', 'd'].map((id) => ({ id }))
const poster: PublicationRecord = { $path: 'x', template: 'page_by_page', pages }

// With facing pages the first stands alone, so a, b–c and d make three sheets: d has place 3, and
// floor((3 + 1) / 2) + 1 = 3, while a has place 0 and gives 1.
test.each([
  ['pages', poster, 'd', { are_spreads: false, count: 4, current: 4 }],
  ['pages of which none is open', poster, undefined, { are_spreads: false, count: 4 }],
  ['facing pages', { ...poster, page_spreads: true }, 'd', { are_spreads: true, count: 3, current: 3 }],
  ['a first page alone', { ...poster, page_spreads: true }, 'a', { are_spreads: true, count: 3, current: 1 }],
  ['a book that was never laid out', { $path: 'x', template: 'edition' }, undefined, { count: 0 }],
  ['a map', { $path: 'x', template: 'cartography' }, undefined, undefined],
] as [string, PublicationRecord, string | undefined, object | undefined][])(
  'the sheets of %s',
  (_what, publication, page_id, sheets) => {
    const found = sheetsOf(publication, { page_id })
    if (sheets) expect(found).toMatchObject(sheets)
    else expect(found).toBeUndefined()
  },
)

test('a document is as large as what is printed on one sheet, and a web page has no paper', () => {
  // The width is that of one page and is doubled for a spread, 2 × 100 = 200; the height stays as
  // it is.
  const publication = { ...poster, title: 'Hens', page_spreads: true, page_width: 100, page_height: 150 }
  const printed = exportInstructions({ publication, recipe: 'pdf', page: '2-3' })
  expect(printed).toMatchObject({ page_width: 200, page_height: 150, layout_mode: 'print', page: '2-3' })
  // Nobody is logged in here, so the key is left out altogether rather than sent empty.
  expect(printed.additional_meta).not.toHaveProperty('$authors')
  expect(exportInstructions({ publication, recipe: 'webpage' })).toMatchObject({ layout_mode: 'screen' })
})

test.each([
  ['edition', { style: 'mine.css', view: 'v' }, { view_mode: 'book', style: 'mine.css' }],
  ['cartography', { style: 'mine.css', view: 'v' }, { display: 'all', view: 'v' }],
] as const)('a document of %s shows what is open in its pane', (template, pane_infos, shown) => {
  const publication = { $path: 'x', template }
  const { view_mode, style, display, view } = exportInstructions({ publication, pane_infos, recipe: 'pdf' })
  expect({ view_mode, style, display, view }).toEqual(shown)
})
