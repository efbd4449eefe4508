/*
 * Draws dashed lines through points on a vector layer of their own. `load` replaces all lines at
 * once and converts their points with the given space, so it must be called again when the space
 * changes.
 */
import Feature from 'ol/Feature.js'
import LineString from 'ol/geom/LineString.js'
import VectorLayer from 'ol/layer/Vector.js'
import VectorSource from 'ol/source/Vector.js'
import { Stroke, Style } from 'ol/style.js'
import type { Point } from '#common/publications.ts'
import type { Space } from '../ground/space.ts'

/** Joins pins in their order. */
export interface MapLine {
  color?: string
  coordinates: Point[]
}

export function createLineLayer() {
  const source = new VectorSource({ wrapX: false })

  function load(lines: readonly MapLine[], space: Space) {
    source.clear(true)
    for (const { color, coordinates } of lines) {
      const feature = new Feature(new LineString(coordinates.map(space.toMap)))
      // Styled one by one, since each line may have its own colour.
      feature.setStyle(new Style({ stroke: new Stroke({ color, width: 3, lineDash: [10, 10] }) }))
      source.addFeature(feature)
    }
  }

  return { layer: new VectorLayer({ source }), load }
}
