/*
 * Checks how spaceNameOf chooses between degrees, pixels and the space on screen.
 */
import { expect, test } from 'vitest'
import type { Drawing } from '#common/publications.ts'
import { spaceNameOf } from './drawings.ts'

// One point outside 180 by 90 makes the whole drawing pixels, as latitude 91 does. A stated space
// wins over fitting numbers, and without points the current one counts.
test.each<[Partial<Drawing>, string]>([
  [{ type: 'LineString', coords: [[2, 48]] }, 'gps'],
  [{ type: 'LineString', coords: [[2, 48], [2, 91]] }, 'pixel'], // prettier-ignore
  [{ type: 'Polygon', coords: [[[200, 10]]] }, 'pixel'],
  [{ type: 'Circle', center: [100, 80], radius: 181 }, 'pixel'],
  [{ type: 'Circle', center: [100, 80], radius: 20 }, 'gps'],
  [{ type: 'Circle', center: [100, 80], coordinate_space: 'pixel' }, 'pixel'],
  [{ type: 'LineString' }, 'the one on screen'],
])('%o counts in %s', (drawing, space) => {
  expect(spaceNameOf(drawing as Drawing, 'the one on screen' as 'gps')).toBe(space)
})
