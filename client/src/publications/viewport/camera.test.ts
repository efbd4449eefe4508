/*
 * Checks the camera's arithmetic with plain numbers: zooming, panning, wheel steps and the limits
 * of how far a page can leave its frame.
 */
import { expect, test } from 'vitest'
import { keepInSight, panBy, zoomAbout, zoomAfterWheel } from './camera.ts'

test('zooming leaves the point under the pointer where it is, within limits', () => {
  // The pointer is over content point (100 + 200 / 0.5, 50 + 100 / 0.5) = (500, 250), which has to
  // stay there at the limited zoom too.
  const camera = { x: 100, y: 50, zoom: 0.5 }
  const pointer = { x: 200, y: 100 }
  for (const [wanted, zoom] of [
    [2, 2],
    [0.01, 0.1],
    [80, 50],
  ] as const) {
    const next = zoomAbout(camera, pointer, wanted)
    expect(next.zoom).toBe(zoom)
    expect(next.x + pointer.x / zoom).toBeCloseTo(500)
    expect(next.y + pointer.y / zoom).toBeCloseTo(250)
  }
  expect(panBy(camera, { x: 10, y: -10 })).toEqual({ x: 80, y: 70, zoom: 0.5 })
})

test.each([
  [100, 0.9],
  [-100, 1.1],
  [3, 0.97],
])('a wheel that turns by %d zooms by %d', (distance, factor) => {
  expect(zoomAfterWheel(1, distance)).toBeCloseTo(factor)
})

test.each([
  ['a swipe far away', { x: 900, y: -3000 }, { x: 340, y: -210 }],
  ['a place in sight', { x: 120, y: 40 }, { x: 120, y: 40 }],
])('after %s, some of the page is in the window', (_case, place, kept) => {
  // Sideways 0.3 * 200 = 60 pixels stay in sight, so x ends at 400 - 60 = 340; upwards 90 stay, so
  // y ends at 90 - 300 = -210.
  const [frame, page] = [
    { width: 200, height: 300 },
    { width: 400, height: 500 },
  ]
  expect(keepInSight({ ...place, zoom: 1 }, frame, page)).toEqual({ ...kept, zoom: 1 })
})
