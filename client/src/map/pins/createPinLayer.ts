import Feature from 'ol/Feature.js'
import { boundingExtent, type Extent } from 'ol/extent.js'
import Point from 'ol/geom/Point.js'
import VectorLayer from 'ol/layer/Vector.js'
import type OlMap from 'ol/Map.js'
import VectorSource from 'ol/source/Vector.js'
import { pointOf, type Space } from '../ground/space.ts'
import { createPinStyles, reachOf } from './pin-styles.ts'
import type { MapPin } from './pin.ts'

type PinFeature = Feature<Point>

/** The pins of a map, the first of them on top. */
export function createPinLayer() {
  const source = new VectorSource<PinFeature>({ wrapX: false })
  const layer = new VectorLayer({ source, updateWhileAnimating: false })
  const styleOf = createPinStyles()
  let pins = new Map<PinFeature, MapPin>()

  function load(list: readonly MapPin[], space: Space) {
    pins = new Map(
      list.toReversed().map((pin) => {
        const feature = new Feature(new Point(space.toMap(pointOf(pin))))
        feature.setStyle(styleOf(pin))
        return [feature, pin]
      }),
    )
    source.clear(true)
    source.addFeatures([...pins.keys()])
  }

  /** The topmost pin under a pointer, or as near to it as a finger needs. */
  function pinAt(map: OlMap, [x, y]: number[], tolerance = 0): MapPin | undefined {
    const corner = (dx: number, dy: number) => map.getCoordinateFromPixel([x! + dx, y! + dy])
    const widest = 150
    const near: Extent = boundingExtent([corner(-widest, -20), corner(widest, 70)])
    const touched = new Set<PinFeature>()
    source.forEachFeatureInExtent(near, (feature) => {
      const [left, foot] = map.getPixelFromCoordinate(feature.getGeometry()!.getCoordinates())
      const { beside, above, below } = reachOf(pins.get(feature)!)
      const up = foot! - y!
      if (Math.abs(left! - x!) <= beside + tolerance && up <= above + tolerance && -up <= below + tolerance)
        touched.add(feature)
    })
    return [...pins].findLast(([feature]) => touched.has(feature))?.[1]
  }

  /** Pages opened from a disk may show the pictures on pins but not hand them on: on paper, numbers take their place. */
  function layerForPaper() {
    if (location.protocol !== 'file:') return layer
    const features = [...pins].map(([feature, pin]) => {
      const numbered = feature.clone()
      numbered.setStyle(styleOf({ ...pin, pin_preview: 'icon' }))
      return numbered
    })
    return new VectorLayer({ source: new VectorSource({ features, wrapX: false }) })
  }

  return { layer, layerForPaper, load, pinAt, extent: () => (pins.size ? source.getExtent()! : undefined) }
}
