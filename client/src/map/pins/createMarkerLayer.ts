/*
 * Keeps a single feature on its own layer and moves it by replacing its geometry. Calling `place`
 * without a coordinate removes the geometry, and with it the ring from the map.
 */
import Feature from 'ol/Feature.js'
import Point from 'ol/geom/Point.js'
import VectorLayer from 'ol/layer/Vector.js'
import VectorSource from 'ol/source/Vector.js'
import { Style } from 'ol/style.js'
import { createRing, dark } from './pin-styles.ts'

/** Shows which place was chosen. */
export function createMarkerLayer() {
  const marker = new Feature<Point>()
  return {
    layer: new VectorLayer({
      source: new VectorSource({ features: [marker], wrapX: false }),
      style: new Style({ image: createRing(dark) }),
    }),
    place: (coordinate?: number[]) => marker.setGeometry(coordinate && new Point(coordinate)),
  }
}
