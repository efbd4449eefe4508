import type { Place } from './records.ts'

/** Degrees on the earth, or pixels of a picture counted from its lower left corner. */
export type Position = Pick<Place, 'longitude' | 'latitude'>

/**
 * The position that a record holds, if it has one. The equator and Greenwich count: only what is missing, empty or no
 * number is no position. Older records hold numbers as text.
 */
export function positionOf(place: unknown): Position | undefined {
  const { longitude, latitude } = (place ?? {}) as Record<string, unknown>
  const position = { longitude: toNumber(longitude), latitude: toNumber(latitude) }
  return Number.isFinite(position.longitude) && Number.isFinite(position.latitude) ? position : undefined
}

function toNumber(value: unknown) {
  if (typeof value === 'number') return value
  return typeof value === 'string' && value.trim() ? Number(value.replace(',', '.')) : NaN
}

/** The same, when it lies on the earth. */
export function placeOnEarth(place: unknown): Position | undefined {
  const position = positionOf(place)
  return position && Math.abs(position.longitude) <= 180 && Math.abs(position.latitude) <= 90
    ? position
    : undefined
}

/** Grounds of maps that are pictures: positions on them are pixels, on all others degrees. */
export const isPictureGround = (map_baselayer?: string) =>
  map_baselayer === 'image' || map_baselayer === 'color'
