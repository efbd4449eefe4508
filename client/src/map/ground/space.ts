import type { Coordinate } from 'ol/coordinate.js'
import { fromLonLat, transform } from 'ol/proj.js'
import { isPictureGround, type Position } from '#common/places.ts'
import type { Point } from '#common/publications.ts'

/** In what the positions of a map are counted, and how they become those that are drawn. */
export interface Space {
  name: 'gps' | 'pixel'
  toMap: (point: Point) => Coordinate
  fromMap: (coordinate: Coordinate) => Point
  /** Units of the drawn map in one of the stored ones. */
  scale: number
}

export const earth: Space = {
  name: 'gps',
  toMap: (point) => fromLonLat(point),
  fromMap: (coordinate) => transform(coordinate, 'EPSG:3857', 'EPSG:4326') as Point,
  scale: fromLonLat([1, 0])[0]!,
}
const picture: Space = {
  name: 'pixel',
  toMap: (point) => [...point],
  fromMap: ([x, y]) => [x!, y!],
  scale: 1,
}

export const spaceOf = (map_baselayer?: string) => (isPictureGround(map_baselayer) ? picture : earth)

export const pointOf = ({ longitude, latitude }: Position): Point => [longitude, latitude]
