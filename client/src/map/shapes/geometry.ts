/*
 * Translates between stored drawings and OpenLayers geometries, in both directions. The Space
 * passed in converts points and gives the factor for radii, so both directions need the same one
 * for a shape to come back unchanged. Stored records are checked on the way in, while geometries
 * from the map are taken as they are.
 */
import type { Geometry } from 'ol/geom.js'
import Circle from 'ol/geom/Circle.js'
import LineString from 'ol/geom/LineString.js'
import Polygon from 'ol/geom/Polygon.js'
import type { Drawing, Point } from '#common/publications.ts'
import type { Space } from '../ground/space.ts'

/** The shape that a drawing describes; nothing when the record is broken. */
export function toGeometry(drawing: Drawing, { toMap, scale }: Space): Geometry | undefined {
  const { type, coords, center, radius } = drawing
  // A radius that is missing, zero or not a number fails the comparison, so no circle is made.
  if (type === 'Circle')
    return isPoint(center) && Number(radius) > 0
      ? new Circle(toMap(center), Number(radius) * scale)
      : undefined
  if (type === 'LineString' && isLine(coords)) return new LineString(coords.map(toMap))
  if (type === 'Polygon' && Array.isArray(coords) && coords.length && coords.every(isLine))
    return new Polygon((coords as Point[][]).map((ring) => ring.map(toMap)))
  return undefined
}

const isPoint = (point: unknown): point is Point =>
  Array.isArray(point) && Number.isFinite(point[0]) && Number.isFinite(point[1])
/**
 * A single point is no line. Polygon rings pass the same test, so one bad ring rejects the whole
 * polygon.
 */
const isLine = (coords: unknown): coords is Point[] =>
  Array.isArray(coords) && coords.length > 1 && coords.every(isPoint)

/** What is stored of a shape. */
export function fromGeometry(
  geometry: Geometry,
  { fromMap, scale }: Space,
): Pick<Drawing, 'type' | 'coords' | 'center' | 'radius'> {
  if (geometry instanceof Circle)
    return { type: 'Circle', center: fromMap(geometry.getCenter()), radius: geometry.getRadius() / scale }
  if (geometry instanceof Polygon)
    return { type: 'Polygon', coords: geometry.getCoordinates().map((ring) => ring.map(fromMap)) }
  // Whatever is neither circle nor polygon is taken for a line, so callers may pass only these
  // three kinds.
  return { type: 'LineString', coords: (geometry as LineString).getCoordinates().map(fromMap) }
}
