import type { EntryChange } from '#common/list-changes.ts'
import type { Drawing } from '#common/publications.ts'
import { getRandomString } from '@/core/values/strings.ts'
import type { Space } from '../ground/space.ts'

/** The drawings of a view are one list for several people, so each act says only what it changes. */
export type DrawingChange = EntryChange<Drawing>

export function freeId(type: Drawing['type'], drawings: readonly Drawing[]) {
  const taken = new Set(drawings.map(({ id }) => id))
  for (;;) {
    const id = `${type}-${getRandomString(8)}`
    if (!taken.has(id)) return id
  }
}

/** Older drawings don't say in what their points are counted; what can't be degrees are pixels. */
export function spaceNameOf(drawing: Drawing, current: Space['name']): Space['name'] {
  const { coordinate_space, type, center, radius, coords } = drawing
  if (coordinate_space === 'gps' || coordinate_space === 'pixel') return coordinate_space
  const points = (type === 'Circle' ? [center] : type === 'Polygon' ? coords?.[0] : coords) as unknown
  if (!Array.isArray(points) || !points.some(Array.isArray)) return current
  return points.every(isDegrees) && !(type === 'Circle' && Number(radius) > 180) ? 'gps' : 'pixel'
}

const isDegrees = (point: unknown) =>
  Array.isArray(point) &&
  point.length >= 2 &&
  Math.abs(Number(point[0])) <= 180 &&
  Math.abs(Number(point[1])) <= 90
