/*
 * Measures shapes on the sphere instead of in map units, which stretch away from the equator, and
 * writes the results for the reader's language.
 */
import type { Geometry } from 'ol/geom.js'
import Circle from 'ol/geom/Circle.js'
import { fromCircle } from 'ol/geom/Polygon.js'
import { getArea, getDistance } from 'ol/sphere.js'
import { language } from '@/core/i18n/index.ts'
import { earth } from '../ground/space.ts'

/** Metres on the earth; geometries are those of a map of the earth. */
export function radiusOf(circle: Circle) {
  const [x, y] = circle.getCenter() as [number, number]
  // Measures from the centre to the point on the edge due east, with both turned back into degrees
  // first.
  return getDistance(earth.fromMap([x, y]), earth.fromMap([x + circle.getRadius(), y]))
}

/** Square metres. */
export const areaOf = (shape: Geometry) => getArea(shape instanceof Circle ? fromCircle(shape, 256) : shape)

const formatDecimal = (value: number, decimals: number) =>
  value.toLocaleString(language.value, { minimumFractionDigits: decimals, maximumFractionDigits: decimals })

/**
 * The unit is chosen before rounding: 1500 becomes 1.5 km, 999.4 becomes 999 m.
 */
export const formatDistance = (metres: number) =>
  metres >= 1000 ? `${formatDecimal(metres / 1000, 1)} km` : `${Math.round(metres)} m`

export const formatArea = (square_metres: number) =>
  square_metres >= 1_000_000
    ? `${formatDecimal(square_metres / 1_000_000, 2)} km²`
    : `${Math.round(square_metres)} m²`
