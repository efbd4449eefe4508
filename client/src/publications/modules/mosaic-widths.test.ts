/*
 * Checks that shares survive rounding, storing and reading, and that a moved edge leaves no tile
 * narrower than a tenth of the row.
 */
import { expect, test } from 'vitest'
import { moveEdge, readWidths, roundWidths } from './mosaic-widths.ts'

const close = (widths: number[]) => widths.map((width) => Math.round(width * 1000) / 1000)

test('whatever people drag is read again as it was', () => {
  for (let count = 2; count <= 8; count++)
    for (let to = 0; to <= 1; to += 0.013) {
      const even = Array.from({ length: count }, () => 1 / count)
      const moved = moveEdge({
        widths: moveEdge({ widths: even, tile: 0, to }),
        tile: count - 2,
        to: 1 - to / 3,
      })
      const stored = roundWidths(moved)
      expect(close(readWidths(stored))).toEqual(stored)
      expect(Math.min(...moved)).toBeGreaterThan(0.0999)
    }
})

test.each([
  ['shares that were rounded one by one', [0.333, 0.333, 0.333], [0.333, 0.333, 0.333]],
  ['a tile that came later', [0.7, 0.3, undefined], [0.333, 0.333, 0.333]],
  ['a tile that has gone', [0.5, 0.4], [0.5, 0.5]],
  ['a tile without width', [1, 0], [0.5, 0.5]],
])('reads %s', (_what, stored, widths) => {
  expect(close(readWidths(stored))).toEqual(widths)
})

test('tiles beside a moved edge share the change, and none becomes too narrow', () => {
  // The two left tiles shrink from 0.6 to 0.3 together, so each is halved; the right one takes the
  // remaining 0.7.
  expect(close(moveEdge({ widths: [0.2, 0.4, 0.4], tile: 1, to: 0.3 }))).toEqual([0.1, 0.2, 0.7])
  // The edge stops at 0.8, since the two tiles to its right need 0.1 each; by scaling alone the
  // last would get 0.08.
  expect(close(moveEdge({ widths: [0.5, 0.3, 0.2], tile: 0, to: 0.95 }))).toEqual([0.8, 0.1, 0.1])
})
