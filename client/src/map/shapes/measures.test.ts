/*
 * Checks conversion and measuring together, on shapes whose true size on the earth is known.
 * Drawings go through toGeometry first, so that the measures get map coordinates and not degrees.
 */
import Circle from 'ol/geom/Circle.js'
import { expect, test } from 'vitest'
import type { Drawing } from '#common/publications.ts'
import { earth } from '../ground/space.ts'
import { fromGeometry, toGeometry } from './geometry.ts'
import { areaOf, formatArea, formatDistance, radiusOf } from './measures.ts'

test('a square kilometre has its size wherever it lies', () => {
  for (const latitude of [0, 48, -70]) {
    // A degree of latitude is about 111.195 km, and one of longitude shrinks with the cosine: at
    // 48° a kilometre is about 0.0134° wide but 0.0090° high.
    const [dx, dy] = [1 / (111.195 * Math.cos((latitude * Math.PI) / 180)), 1 / 111.195]
    const ring = [[0, 0], [dx, 0], [dx, dy], [0, dy], [0, 0]].map(([x, y]) => [2 + x!, latitude + y!]) // prettier-ignore
    const square = toGeometry({ type: 'Polygon', coords: [ring] } as Drawing, earth)!
    expect(areaOf(square) / 1e6).toBeCloseTo(1, 2)
  }
})

test('a circle keeps its centre and radius, and says how many metres they are', () => {
  const drawing: Drawing = { type: 'Circle', center: [2.5, 48], radius: 0.02 }
  const circle = toGeometry(drawing, earth) as Circle
  const { center, radius } = fromGeometry(circle, earth)
  expect([...center!, radius]).toEqual([2.5, 48, 0.02].map((number) => expect.closeTo(number, 9)))
  // 0.02° of longitude at latitude 48: 0.02 × 111,195 × 0.669 is about 1488 metres.
  expect(radiusOf(circle)).toBeCloseTo(1488, 0)
  expect(areaOf(circle) / (Math.PI * 1488 ** 2)).toBeCloseTo(1, 2)
})

// In turn: no radius, bare numbers where a ring needs points, no points, and an unknown type.
test.each([
  [{ type: 'Circle', center: [1, 1], radius: 0 }],
  [{ type: 'Polygon', coords: [[1, 2]] }],
  [{ type: 'LineString' }],
  [{ type: 'Heart' }],
])('%o can’t be drawn', (broken) => {
  expect(toGeometry(broken as unknown as Drawing, earth)).toBeUndefined()
})

test('numbers for people', () => {
  // 999.4 stays below the limit and is rounded to whole metres.
  expect([999.4, 1500].map(formatDistance)).toEqual(['999 m', '1.5 km'])
  expect([999_999, 1_000_000].map(formatArea)).toEqual(['999999 m²', '1.00 km²'])
})
