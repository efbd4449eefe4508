/*
 * Checks the placing of pictures by what must hold for each row rather than by fixed positions,
 * then the list, the arrow keys and odd records. `proportionOf` comes in only at the end, to show
 * that its result can be placed whatever a record says.
 */
import { expect, test } from 'vitest'
import type { FileRecord } from '#common/records.ts'
import { neighbour, placeInRows } from './rows.ts'
import { proportionOf } from './tile-modes.ts'

const look = { row_height: 100, gap: 10 }

test('pictures of any proportions fill their rows, and none is lost or cut', () => {
  // 7 leaves 1 when divided by 6, so the six proportions follow one another in order, the same at
  // each run.
  const proportions = Array.from(
    { length: 200 },
    (_, place) => [0.56, 0.75, 1, 1.33, 1.78, 2.4][(place * 7) % 6]!,
  )
  // At 90 even one picture of proportion 1 is too wide for the wished height of 100, so rows of a
  // single picture occur as well.
  for (const width of [90, 360, 1000, 2400]) {
    const { boxes, height } = placeInRows(proportions, width, look)
    expect(boxes).toHaveLength(proportions.length)
    const tops = [...new Set(boxes.map(({ top }) => top))]
    for (const top of tops) {
      const row = boxes.filter((box) => box.top === top)
      const end = Math.max(...row.map(({ left, width }) => left + width))
      if (top === tops.at(-1)) expect(end).toBeLessThanOrEqual(width + 0.01)
      else expect(end).toBeCloseTo(width)
      // Far from the wished height only where a single picture fills the row.
      if (row.length > 2) expect(row[0]!.height).toBeGreaterThan(60)
    }
    expect(height).toBeCloseTo(Math.max(...boxes.map(({ top, height }) => top + height)))
  }
})

test('a list gives each entry a line', () => {
  const { boxes, height } = placeInRows([1, 2], 300, { ...look, is_list: true })
  expect(boxes.map(({ top, width }) => [top, width])).toEqual([
    [0, 300],
    [110, 300],
  ])
  // Two lines of 100 and one gap of 10: no gap follows the last line.
  expect(height).toBe(210)
})

// Rows of three, three and one.
const boxes = [0, 1, 2, 3, 4, 5, 6].map((place) => ({
  left: (place % 3) * 100,
  top: Math.floor(place / 3) * 100,
  width: 90,
  height: 90,
}))
// Left and right run on across the ends of rows, as from 2 to 3. Up and down take the nearest
// middle in the next row: below 5 there is only 6, though it stands at the far left.
test.each([
  ['ArrowRight', 2, 3],
  ['ArrowLeft', 0, undefined],
  ['ArrowRight', 6, undefined],
  ['ArrowDown', 1, 4],
  ['ArrowDown', 5, 6],
  ['ArrowUp', 6, 3],
  ['ArrowUp', 1, undefined],
])('%s leads from picture %d to %s', (key, from, to) => {
  expect(neighbour(boxes, from, key)).toBe(to)
})

// Both lead to `NaN`, one by way of a function that every object inherits, the other by dividing
// by a word; `proportionOf` then falls back to 1.
test.each([{ $type: 'constructor' }, { $infos: { ratio: 'wide' } }])('%j hides no other medias', (odd) => {
  const file = { $path: 'odd', ...odd } as unknown as FileRecord
  const { boxes } = placeInRows([proportionOf(file), 1], 400, look)
  expect(boxes).toHaveLength(2)
  expect(boxes.every(({ width, top }) => width > 0 && top >= 0)).toBe(true)
})
