import type { Drawing } from '#common/publications.ts'
import { getRandomString } from '@/core/values/strings.ts'
import { stepsBy } from '@/kit/lists/order.ts'
import type { Space } from '../ground/space.ts'

/** The drawings of a view are one list for several people: each act is a step on what is stored. */
export type DrawingStep = (drawings: readonly Drawing[]) => readonly Drawing[] | undefined

/** Those that came without a name, or with that of another, get one of their own: the same on every screen. */
export function withOwnIds(drawings: readonly Drawing[]): readonly Drawing[] {
  const taken = new Set<string>()
  const given = new Set(drawings.map(({ id }) => id))
  return drawings.map((drawing) => {
    const wished = drawing.id || drawing.type
    let id = wished
    for (let number = 2; taken.has(id) || (id !== drawing.id && given.has(id)); number++)
      id = `${wished}-${number}`
    taken.add(id)
    return id === drawing.id ? drawing : { ...drawing, id }
  })
}

const by_id = stepsBy<Drawing>((drawing) => drawing.id!)

export const addDrawing = (drawing: Drawing): DrawingStep => by_id.insertBefore(drawing)

/** Changes several drawings in one act. */
export const changeDrawings = (changes: ReadonlyMap<string, Partial<Drawing>>): DrawingStep =>
  allOf([...changes].map(([id, fields]) => by_id.changed(id, fields)))

export const removeDrawings = (ids: readonly string[]): DrawingStep => allOf(ids.map(by_id.without))

/** One step made of several; nothing when none of them has anything to change. */
export const allOf =
  (steps: readonly DrawingStep[]): DrawingStep =>
  (drawings) => {
    const changed = steps.reduce((list, step) => step(list) ?? list, drawings)
    return changed === drawings ? undefined : changed
  }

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
