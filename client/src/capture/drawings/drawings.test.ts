/*
 * Follows a picture through the steps of a line drawing: reading its light on a grid, turning
 * light into stroke lengths, and writing the strokes as SVG. Each step is tested alone with small
 * made inputs, so a failure points to one step.
 */
import { expect, test } from 'vitest'
import { linesToSVG, sample, strokesOf } from './lines.ts'

/** A grey picture whose last column is white. */
function frame(width: number, height: number) {
  const data = new Uint8ClampedArray(4 * width * height).fill(181)
  // Row 1 of a picture 426 wide gets bytes 1700 to 1703, its last pixel.
  for (let row = 1; row <= height; row++) data.fill(255, 4 * (row * width - 1), 4 * row * width)
  return { data, width, height } as ImageData
}
const settings = { angle: 108, boost_brightness: 1, boost_contrast: 1, density: 0.25 }

test('samples both edges of the picture', () => {
  const samples = sample(frame(426, 240), 0.25)
  // 426 × 0.25 rounds to 107 columns and 240 × 0.25 is 60 rows; both ends count, hence one more
  // each way. The last point would fall on column 426 and is held at 425, the white one.
  expect(samples).toHaveLength(108 * 61)
  expect([samples[0], samples.at(-1)]).toEqual([
    { x: 0, y: 0, b: 181 },
    { x: 107, y: 60, b: 255 },
  ])
})

// With contrast 5, a luma of 67 gives 67 × 6 − 640 = −238 and a length of 20.17, over the limit of
// 20, so the stroke is dropped. 69 gives −226 and 19.66, which just stays.
test.each([
  { b: 0, boost_contrast: 1, length: 15.47 },
  { b: 181, boost_contrast: 1, length: 0 },
  { b: 67, boost_contrast: 5, length: undefined },
  { b: 69, boost_contrast: 5, length: 19.66 },
])('luma $b with contrast $boost_contrast gives a stroke of $length', ({ b, boost_contrast, length }) => {
  const [stroke] = strokesOf([{ x: 0, y: 0, b }], { width: 8, height: 8 }, { ...settings, boost_contrast })
  if (length === undefined) expect(stroke).toBeUndefined()
  else expect(stroke!.length).toBeCloseTo(length, 1)
})

test('a drawing is a file of its own', () => {
  // The stroke is centred on its point, so length 4 runs from −2 to 2 before it is moved and
  // turned.
  const svg = linesToSVG([{ x: 2, y: 3, length: 4 }], { width: 426, height: 240 }, 90)
  const root = new DOMParser().parseFromString(svg, 'image/svg+xml').documentElement
  expect(root.getAttribute('viewBox')).toBe('0 0 426 240')
  const [ground, line] = root.children
  expect([ground!.getAttribute('fill'), line!.getAttribute('x1'), line!.getAttribute('transform')]).toEqual([
    '#ffffff',
    '-2',
    'translate(2, 3) rotate(90 0 0)',
  ])
})
