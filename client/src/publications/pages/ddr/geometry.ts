import { within } from '@/core/values/lists.ts'
import type { Point } from '../../viewport/camera.ts'

/** A box in the pixels of its page: its place before it is turned, clockwise, about its centre. */
export interface Geometry extends Point {
  width: number
  height: number
  rotation: number
}

/** Clockwise from the top left corner, each with the side on which it stands. */
export const handles = {
  tl: { x: -1, y: -1 },
  tm: { x: 0, y: -1 },
  tr: { x: 1, y: -1 },
  r: { x: 1, y: 0 },
  br: { x: 1, y: 1 },
  bm: { x: 0, y: 1 },
  bl: { x: -1, y: 1 },
  l: { x: -1, y: 0 },
}
export type Handle = keyof typeof handles
export const handle_names = Object.keys(handles) as Handle[]

const directions = ['nw', 'n', 'ne', 'e', 'se', 's', 'sw', 'w']

/** The cursor for the direction in which a handle points on the screen. */
export const getHandler = (handle: Handle, rotation: number) =>
  `${directions[(handle_names.indexOf(handle) + Math.floor(rotation / 45)) % 8]}-resize`

export interface Limits {
  /** Snapping steps along both sides; 0 for none. */
  grid: [number, number]
  least: [number, number]
  most: [number, number]
}

/** Placements are stored with two decimals, so a side that lies on the grid may miss it by a trace. */
const TRACE = 0.05

const turn = ({ x, y }: Point, degrees: number): Point => {
  const angle = (degrees * Math.PI) / 180
  return { x: x * Math.cos(angle) - y * Math.sin(angle), y: x * Math.sin(angle) + y * Math.cos(angle) }
}

/** Where a point of the box lies on the page; -1 and 1 are its sides. */
function pointOf({ x, y, width, height, rotation }: Geometry, at: Point): Point {
  const turned = turn({ x: (at.x * width) / 2, y: (at.y * height) / 2 }, rotation)
  return { x: x + width / 2 + turned.x, y: y + height / 2 + turned.y }
}

/** Trails the pointer, and jumps to a grid line once the pointer has reached it. */
function snapPlace(wanted: number, shown: number, step: number) {
  if (!step || wanted === shown) return wanted
  return (wanted > shown ? Math.floor(wanted / step) : Math.ceil(wanted / step)) * step
}

export function drag(
  start: Geometry,
  shown: Geometry,
  by: Point,
  [step_x, step_y]: Limits['grid'],
): Geometry {
  return {
    ...start,
    x: snapPlace(Math.round(start.x + by.x), shown.x, step_x),
    y: snapPlace(Math.round(start.y + by.y), shown.y, step_y),
  }
}

/** Brings a box that lies wholly beyond its page back to the edge that it crossed. */
export function backOntoPage(box: Geometry, page: { width: number; height: number }): Geometry {
  const corners = Object.values(handles).map((at) => pointOf(box, at))
  const back = (axis: 'x' | 'y', length: number) => {
    const places = corners.map((corner) => corner[axis])
    const [first, last] = [Math.min(...places), Math.max(...places)]
    if (first < length && last > 0) return box[axis]
    return Math.round(box[axis] + (last <= 0 ? -first : Math.max(length - last, -first)))
  }
  return { ...box, x: back('x', page.width), y: back('y', page.height) }
}

function snapSize(wanted: number, start: number, step: number) {
  if (!step) return wanted
  const steps = wanted / step
  const nearest = Math.round(steps)
  const is_on_grid = Math.abs(nearest * step - wanted) < TRACE
  return Math.max(1, is_on_grid ? nearest : wanted > start ? Math.floor(steps) : Math.ceil(steps)) * step
}

/** Pulls a handle; what lies opposite stays where it is on the page. */
export function resize(
  start: Geometry,
  handle: Handle,
  by: Point,
  { grid, least, most }: Limits,
  /** Width divided by height, when it is to be kept. */
  ratio?: number,
): Geometry {
  const side = handles[handle]
  const pulled = turn(by, -start.rotation)
  let width = start.width + side.x * pulled.x
  let height = start.height + side.y * pulled.y
  if (ratio && side.y) width = height * ratio
  else if (ratio) height = width / ratio

  const sized = (value: number, axis: 0 | 1) => within(least[axis], Math.round(value), most[axis])
  const next = { ...start }
  if (side.x || ratio) next.width = sized(width, 0)
  if (side.y || ratio) next.height = sized(height, 1)
  next.width = within(least[0], snapSize(next.width, start.width, grid[0]), most[0])
  next.height = within(least[1], snapSize(next.height, start.height, grid[1]), most[1])

  const opposite = { x: -side.x, y: -side.y }
  const fixed = pointOf(start, opposite)
  const moved = pointOf(next, opposite)
  next.x = Math.round(start.x - (moved.x - fixed.x))
  next.y = Math.round(start.y - (moved.y - fixed.y))
  return next
}

/** Quarter turns attract from five degrees around. */
export function rotate(start: Geometry, by_degrees: number): Geometry {
  const angle = (((start.rotation + by_degrees) % 360) + 360) % 360
  const quarter = Math.round(angle / 90) * 90
  return { ...start, rotation: Math.abs(angle - quarter) < 5 ? quarter % 360 : Math.floor(angle) }
}

/** The direction from one point to another, in degrees. */
export const direction = (from: Point, to: Point) =>
  (Math.atan2(to.y - from.y, to.x - from.x) * 180) / Math.PI
