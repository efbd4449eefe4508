/*
 * Checks how pages pair up, where page numbers stand and which sizes come out.
 */
import { expect, test } from 'vitest'
import { calculateZoomToFit, makeSpread, makeStoryStyles, setPaginationFromPublication } from './measures.ts'

test.each([
  [0, '|'],
  [1, '|1'],
  [2, '|1 2|'],
  [3, '|1 2|3'],
  [4, '|1 2|3 4|'],
])('%i pages lie as %s', (count, spreads) => {
  const pages = Array.from({ length: count }, (_, page) => ({ id: `${page + 1}` }))
  // A bar parts the sides of a spread, a space parts spreads. Four pages give [false, 1], [2, 3],
  // [4, false], and a missing side leaves nothing beside its bar.
  const shown = makeSpread({ pages }).map((sides) => sides.map((page) => page && page.id).join('|'))
  expect(shown.join(' ').replaceAll('false', '')).toBe(spreads)
})

const publication = { $path: 'book' }

// The stored start counts from 1 and the result from 0, so 3 becomes 2. A right of 0 is kept, not
// replaced by 10.
test.each([
  [{}, { right: 10, bottom: 10, pagination_start_on_page: 0 }],
  [
    { pagn_starts_on_page: 3, pagn_right: 0, pagn_bottom: 4 },
    { right: 10, bottom: 4, pagination_start_on_page: 2 },
  ],
  [{ enable_pagination: undefined }, false],
])('page numbers for %o', (fields, pagination) => {
  expect(setPaginationFromPublication({ ...publication, enable_pagination: true, ...fields })).toEqual(
    pagination,
  )
})

test('sizes', () => {
  const page = { width: 210, height: 297, desired_largest_dimension: 200, magnification: 3.7952 }
  // The longer side decides: 200 / (297 × 3.7952) is about 0.177435.
  expect(calculateZoomToFit(page)).toBeCloseTo(0.177435, 6)
  expect(makeStoryStyles({ publication })).toEqual({ maxWidth: '800px' })
  expect(
    makeStoryStyles({ publication: { ...publication, story_width: 1200, story_is_not_responsive: true } }),
  ).toEqual({ width: '1200px', maxWidth: 'none' })
})
