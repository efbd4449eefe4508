import { expect, test } from 'vitest'
import type { Drawing } from '#common/publications.ts'
import {
  addDrawing,
  allOf,
  changeDrawings,
  freeId,
  removeDrawings,
  spaceNameOf,
  withOwnIds,
} from './drawings.ts'

const line = (id?: string): Drawing => ({ type: 'LineString', coords: [], id })

test('every drawing has an id of its own, the same on every screen', () => {
  const stored = [line('a'), line('a'), line(), line('a-2'), line()]
  const ids = withOwnIds(stored).map(({ id }) => id)
  expect(ids).toEqual(['a', 'a-3', 'LineString', 'a-2', 'LineString-2'])
  expect(withOwnIds(withOwnIds(stored))).toEqual(withOwnIds(stored))
  expect(ids).not.toContain(freeId('LineString', stored))
})

test('what several people do at once all lasts', () => {
  const steps = [
    addDrawing(line('new')),
    changeDrawings(
      new Map([
        ['a', { stroke_width: 9 }],
        ['gone', { stroke_width: 9 }],
      ]),
    ),
    removeDrawings(['b', 'gone']),
  ]
  const stored = [{ ...line('a'), stroke_color: 'red' }, line('b'), line('from another')]
  const now = allOf(steps)(stored)!
  expect(now).toEqual([{ ...stored[0], stroke_width: 9 }, stored[2], line('new')])
  // An act whose answer got lost is sent again.
  expect(allOf(steps.slice(0, 1))(now)).toBeUndefined()
})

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
