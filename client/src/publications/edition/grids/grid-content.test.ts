/*
 * Renders small grid chapters with gridOf and reads the cells back from the parsed markup. A plain
 * object of files takes the place of the library, and cellsOf fills in the lines that an area
 * doesn't give.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import type { GridArea } from '#common/publications.ts'
import type { FileRecord, SourceMedia } from '#common/records.ts'
import { changeLocale } from '@/core/i18n/index.ts'
import type { Book } from '../document/chapter-contents.ts'
import { gridOf } from './grid-content.ts'

// It needs the parser of a real browser.
vi.mock('../document/sanitize-text.ts', () => ({ sanitizeText: (markup: string) => markup }))

// The notice for a missing media is compared in English below.
beforeAll(() => changeLocale('en'))

const files: Record<string, FileRecord> = {
  text: { $path: 'text', $type: 'text', $content: 'Our hens' },
  hen: { $path: 'hen', $type: 'image', $media_filename: 'hen.png' },
  gone: { $path: 'gone', $status: 'missing' } as FileRecord,
}
const book = {
  view_mode: 'book',
  // Looks at meta_filename only, so a media named within the project isn't found here and has to
  // come from the chapter's list.
  find: ({ meta_filename }: SourceMedia) => files[meta_filename!],
} as Book

function cellsOf(areas: Partial<GridArea>[], source_medias: SourceMedia[] = []) {
  // Columns 5 to 7 lie outside the four columns of the chapter on purpose: each cell is pulled
  // back to the last column.
  const lines = { column_start: 5, column_end: 7, row_start: 1, row_end: 2 }
  const grid_areas = areas.map((area) => ({ ...lines, ...area }) as GridArea)
  const markup = gridOf({ $path: 'chapter', column_count: 4, grid_areas, source_medias }, book)
  return [...new DOMParser().parseFromString(markup, 'text/html').querySelectorAll<HTMLElement>('.grid-cell')]
}

test('a chain has one letter and counts its cells; each cell shows what its area holds', () => {
  const showing = (meta_filename: string) => ({ source_medias: [{ meta_filename }] })
  // The position of B holds a quote and a tag. Were they not escaped, the image would end there
  // and stray signs would appear in the text of its cell, which is expected to be empty.
  const cells = cellsOf([
    { id: 'A', ...showing('text') },
    { id: 'A1' },
    { id: 'B', ...showing('hen'), objectFit: 'contain', objectPosition: 'top"><b>' },
    { id: 'C', ...showing('gone') },
  ])
  // A1 is split into the letter A and the index 1. B and C stand alone and hold no text, so they
  // carry no index.
  expect(cells.map(({ dataset }) => [dataset.gridAreaId, dataset.gridAreaIsChainIndex])).toEqual([
    ['A', '0'],
    ['A', '1'],
    ['B', undefined],
    ['C', undefined],
  ])
  expect(cells.map(({ textContent }) => textContent.trim())).toEqual([
    'Our hens',
    '',
    '',
    'Source media is missing',
  ])
  expect(cells[2]!.querySelector('img')!.style.objectFit).toBe('contain')
  // The grid has been made smaller since.
  expect(cells[0]!.style.gridArea).toBe('1 / 4 / 2 / 5')
})

test('pages for readers find a picture of the project in the list of the chapter', () => {
  const picture = { meta_filename_in_project: 'hen' }
  // The area itself names the picture without a record; only the entry in the chapter's list has
  // one, in _media.
  const cells = cellsOf([{ id: 'A', source_medias: [picture] }], [{ ...picture, _media: files.hen }])
  expect(cells[0]!.querySelector('img')).not.toBeNull()
})
