/*
 * Checks how the overlay's sliders become shader values, and when effects count as changing the
 * picture at all.
 */
import { expect, test } from 'vitest'
import { areActive, createEffects, disableAllEffects, getChromaKeyTuning } from './effects.ts'

// 0.4 gives a similarity of 0.02 + 0.13 × 0.4 = 0.072. The 3 is cut to 1 first, so it ends at
// 0.15.
test.each([
  { similarity: 0.4, smoothness: 0.35, tuning: [0.072, 0.083, 0.12, 0.38] },
  { similarity: 0, smoothness: 0, tuning: [0.02, 0.02, 0.05, 0.18] },
  { similarity: 3, smoothness: 1, tuning: [0.15, 0.2, 0.25, 0.68] },
])('similarity $similarity and smoothness $smoothness', ({ tuning, ...controls }) => {
  // The expected lists follow the order of the properties in the returned object; rounding hides
  // the errors of floating point sums.
  const values = Object.values(getChromaKeyTuning(controls))
  expect(values.map((value) => Number(value.toFixed(4)))).toEqual(tuning)
})

test('nothing is drawn until something changes the picture, and a device that can’t draw shows it as it is', () => {
  const effects = createEffects()
  expect(areActive(effects)).toBe(false)
  effects.filters.dotscreen = 6
  expect(areActive(effects)).toBe(true)
  expect(areActive({ ...effects, is_supported: false })).toBe(false)
  disableAllEffects(effects)
  expect(areActive(effects)).toBe(false)
})
