import { expect, test } from 'vitest'
import type { GridArea } from '#common/publications.ts'
import { addAreaAtCell, clampAreaToBounds, gridSizeOf, moveArea, resizeArea } from './areas.ts'

/** From a notation of columns and rows: `3-5 1-2` covers the third and fourth cell of the first row. */
function area(id: string, lines: string): GridArea {
  const [column_start, column_end, row_start, row_end] = lines.split(/[- ]/).map(Number) as number[]
  return { id, column_start, column_end, row_start, row_end } as GridArea
}
const size = { columns: 4, rows: 3 }

test.each([
  ['past the left edge', moveArea, '2-4 1-2', { column: -9, row: 0 }, '1-3 1-2'],
  [
    'past the lower right corner, where it keeps its size',
    moveArea,
    '1-4 1-3',
    { column: 9, row: 9 },
    '2-5 2-4',
  ],
  ['smaller than a cell', resizeArea, '2-4 1-3', { column: -9, row: -9 }, '2-3 1-2'],
  ['larger than the grid', resizeArea, '2-4 1-3', { column: 9, row: 9 }, '2-5 1-4'],
])('an area stays on its grid: %s', (_what, change, from, by, to) => {
  // moveArea returns all four lines but resizeArea only the two ends; spreading the result over
  // the area serves both.
  expect({ ...area('A', from), ...change(area('A', from), by, size) }).toEqual(area('A', to))
})

// In the first row the start 5 is pulled back to 4, the last column, and the end from 6 to 5, so
// one cell remains.
test.each([
  ['5-7 1-2', '4-5 1-2'],
  ['2-5 1-2', '2-5 1-2'],
  ['1-7 2-6', '1-5 2-4'],
])('an area at %s shows at %s once the grid is smaller', (stored, shown) => {
  expect(clampAreaToBounds(area('A', stored), size)).toEqual(area('A', shown))
})

test('a grid of millions of cells can still be opened, and made smaller', () => {
  // Both counts are cut to 12, which leaves 144 cells.
  const { columns, rows } = gridSizeOf({ $path: 'chapter', column_count: 30_000, row_count: 1e9 })
  expect(columns * rows).toBeLessThan(1000)
})

const alphabet = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ']
test.each([
  [[], undefined, 'A'],
  [['A', 'A1', 'C'], undefined, 'B'],
  [['A', 'A1', 'A3'], 'A', 'A4'],
  [alphabet, undefined, undefined],
  [alphabet, 'Z', 'Z1'],
])('beside %j an area that continues %s is called %s', (ids, continued, id) => {
  // A1 doesn't use up a letter, and a chain goes on after its highest number: A3 leads to A4,
  // though A2 is free. With all letters taken, a new chain gives undefined, while Z can still go
  // on as Z1.
  const areas = ids.map((id) => area(id, '1-2 1-2'))
  expect(addAreaAtCell({ column: 2, row: 3 }, continued)(areas)?.at(-1)).toEqual(id && area(id, '2-3 3-4'))
})
