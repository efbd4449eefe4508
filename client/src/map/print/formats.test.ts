/*
 * Pins layOut to worked numbers for a wide map and a square one.
 */
import { expect, test } from 'vitest'
import { layOut } from './formats.ts'

test('a map lies in the middle of its page, turned as it is', () => {
  // The width limits: min(3508 / 1000, 2480 / 500) is 3.508, which leaves (2480 − 1754) / 2 = 363
  // above.
  expect(layOut('A4', [1000, 500])).toMatchObject({
    orientation: 'landscape',
    paper: { width: 297, height: 210 },
    page: { width: 3508, height: 2480 },
    map: { x: 0, width: 3508, height: 1754, y: 363 },
  })
  expect(layOut('A5', [400, 400])).toMatchObject({
    orientation: 'portrait',
    paper: { width: 148, height: 210 },
    map: { x: 0, width: 1748, height: 1748 },
  })
})
