/*
 * Pulls, drags, turns and drops boxes given as plain numbers, with no page drawn. Resizing,
 * turning and dragging reckon from a start box and the whole movement since, not from step to
 * step; `drag` also needs the box as last shown, to know which way it is going.
 */
import { describe, expect, test } from 'vitest'
import {
  backOntoPage,
  drag,
  getHandler,
  resize,
  rotate,
  type Geometry,
  type Handle,
  type Limits,
} from './geometry.ts'

const box = { x: 0, y: 0, width: 100, height: 50, rotation: 0 }
const free: Limits = { grid: [1, 1], least: [1, 1], most: [1e8, 1e8] }

/**
 * Adding 0 turns -0 into 0, which `toEqual` tells apart.
 */
const sides = ({ x, y, width, height }: Geometry) => [x, y, width, height].map((side) => side + 0)

describe('pulling a handle', () => {
  test.each<[string, Handle, [number, number], number | undefined, number[]]>([
    ['a corner', 'br', [50, 10], undefined, [0, 0, 150, 60]],
    ['a corner that keeps its shape follows the height', 'br', [50, 10], 2, [0, 0, 120, 60]],
    ['the corner opposite stays', 'tl', [-20, -10], 2, [-20, -10, 120, 60]],
    ['a side', 'r', [30, 0], undefined, [0, 0, 130, 50]],
    ['a side that keeps its shape grows about its middle', 'r', [30, 0], 2, [0, -7, 130, 65]],
    ['the top', 'tm', [0, -20], undefined, [0, -20, 100, 70]],
    ['only across the side', 'bm', [30, 20], undefined, [0, 0, 100, 70]],
    ['the left', 'l', [-25, 0], undefined, [-25, 0, 125, 50]],
    ['past the opposite side', 'r', [-130, 0], undefined, [0, 0, 1, 50]],
    ['past the opposite corner', 'br', [-300, -200], undefined, [0, 0, 1, 1]],
  ])('%s', (_what, handle, [x, y], ratio, expected) => {
    expect(sides(resize(box, handle, { x, y }, free, ratio))).toEqual(expected)
  })

  test('of a turned box moves along its own sides', () => {
    const turned = { ...box, x: 100, y: 100, rotation: 90 }
    // Turned back by 90 degrees, the pull (-10, 20) is (20, 10) along the box's own sides, so it
    // grows to 120 by 60; `x` and `y` shift to keep the opposite corner at (175, 75).
    expect(sides(resize(turned, 'br', { x: -10, y: 20 }, free, 2))).toEqual([85, 105, 120, 60])
  })

  test('snaps both sides to the grid, and never to nothing', () => {
    const step = 37.952
    const on_grid: Limits = { ...free, grid: [step, step] }
    const square = { ...box, width: 200, height: 200 }
    // The height wasn't pulled but is snapped too: 200 is 5.27 steps and goes up to 6, while the
    // width of 230 is 6.06 and goes down to 6.
    expect(sides(resize(square, 'r', { x: 30, y: 0 }, on_grid))).toEqual([0, -14, 6 * step, 6 * step])
    const small = { ...box, width: 10, height: 10 }
    expect(resize(small, 'br', { x: 5, y: 5 }, on_grid)).toMatchObject({ width: step, height: step })
    // 80 mm, as they are stored and drawn again
    const stored = { ...box, width: 303.62, height: 303.62 }
    // 303.62 misses 8 steps, 303.616, by less than the trace allowed; without that the width would
    // go up to 9 steps.
    expect(resize(stored, 'bm', { x: 0, y: 40 }, on_grid)).toMatchObject({
      width: 8 * step,
      height: 9 * step,
    })
  })
})

test('a dragged box jumps to a grid line once the pointer has reached it', () => {
  function path(from: number, ...movements: number[]) {
    const start = { ...box, x: from }
    let shown = start
    return movements.map((x) => (shown = drag(start, shown, { x, y: 0 }, [10, 10])).x)
  }
  // At 29 the box stays at 30, because on the way back it waits until the pointer reaches 20.
  expect(path(20, 7, 10, 9, 0)).toEqual([20, 30, 30, 20])
  expect(path(0, -7, -10)).toEqual([-0, -10])
  expect(drag({ ...box, y: 56.93 }, box, { x: 12.6, y: 0 }, [0, 0])).toMatchObject({ x: 13, y: 57 })
})

test.each([
  [93, 90],
  [96, 96],
  [-3, 0],
  [-4.6, 0],
  [-5.4, 354],
  [357, 0],
  [182, 180],
])('turned by %d degrees it stands at %d', (by, expected) => {
  expect(rotate(box, by).rotation).toBe(expected)
})

test('cursors turn with the box', () => {
  expect([0, 44, 45, 90].map((rotation) => getHandler('tm', rotation))).toEqual(
    ['n', 'n', 'ne', 'e'].map((direction) => `${direction}-resize`),
  )
  expect(getHandler('l', 359)).toBe('sw-resize')
})

test.each([
  ['beyond the right edge', { x: 620, y: 50 }, { x: 400, y: 50 }],
  ['beyond the upper left corner', { x: -300, y: -90 }, { x: 0, y: 0 }],
  ['across an edge', { x: 450, y: -20 }, { x: 450, y: -20 }],
  ['between two pixels', { x: 75.91, y: 20.4 }, { x: 75.91, y: 20.4 }],
])('a box that is let go %s can still be seen', (_case, dropped, place) => {
  const box = { width: 100, height: 80, rotation: 0 }
  // At 620 the box ends at 720, so it goes back by 220 to 400, where its right side touches the
  // page's edge.
  expect(backOntoPage({ ...box, ...dropped }, { width: 500, height: 400 })).toEqual({ ...box, ...place })
})
