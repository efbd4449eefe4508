/*
 * Checks the order of versions, and that incomplete or unreadable ones have none.
 */
import { expect, test } from 'vitest'
import { compareVersions } from './compare-versions.ts'

test.each([
  ['13.0.38', '13.1.0', -1],
  ['13.0.38', '14.0', -1],
  ['13.0.38', '13.0.38', 0],
  ['13.0.38', '12.9.9', 1],
  ['13.0.38', 'N/A', NaN],
  ['13.0.38', '13.0', NaN],
  ['13.0.38', '13.0.38-beta', NaN],
])('version %s against %s', (running, latest, order) => {
  // `Math.sign` keeps `NaN`, and `toBe` takes `NaN` as equal to itself.
  expect(Math.sign(compareVersions(running, latest))).toBe(order)
})
