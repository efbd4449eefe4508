/*
 * Checks which records yield a position and which positions lie on the earth; a row without
 * expected numbers means that no position is found.
 */
import { expect, it } from 'vitest'
import { placeOnEarth, positionOf } from './places.ts'

it.each([
  [{ longitude: 0, latitude: 0 }, 0, 0],
  [{ longitude: '2,5', latitude: '48.1' }, 2.5, 48.1],
  [{ longitude: 900, latitude: 1200 }, 900, 1200],
  [{ longitude: 2 }],
  [{ longitude: '', latitude: ' ' }],
  [{ longitude: null, latitude: NaN }],
  [{}],
  [undefined],
])('finds the position in %o', (place, longitude?: number, latitude?: number) => {
  expect(positionOf(place)).toEqual(longitude === undefined ? undefined : { longitude, latitude })
})

it('knows what lies on the earth', () => {
  // Both limits still count, while 91 in the next line is one degree past the pole.
  expect(placeOnEarth({ longitude: -180, latitude: 90 })).toBeDefined()
  expect(placeOnEarth({ longitude: 2, latitude: 91 })).toBeUndefined()
})
