/*
 * Checks that six hex digits are read in either case, with or without a hash, and that three are
 * refused.
 */
import { expect, test } from 'vitest'
import { hexToRgb, rgbToHex } from './colours.ts'

test('colours are read as they are written', () => {
  expect(['#fc4b60', 'FC4B60', '#fc4'].map(hexToRgb)).toEqual([
    { r: 252, g: 75, b: 96 },
    { r: 252, g: 75, b: 96 },
    undefined,
  ])
  expect(rgbToHex({ r: 0, g: 255, b: 0 })).toBe('#00ff00')
})
