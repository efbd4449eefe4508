import type { Coordinate } from 'ol/coordinate.js'
import { getCenter, type Extent } from 'ol/extent.js'
import type BaseLayer from 'ol/layer/Base.js'
import ImageLayer from 'ol/layer/Image.js'
import TileLayer from 'ol/layer/Tile.js'
import Projection from 'ol/proj/Projection.js'
import ImageSource from 'ol/source/Image.js'
import type TileImage from 'ol/source/TileImage.js'
import View, { type ViewOptions } from 'ol/View.js'
import { escapeMarkup } from '@/core/i18n/compose.ts'
import { withoutTags } from '@/core/values/strings.ts'
import type { Picture } from './picture.ts'
import { spaceOf, type Space } from './space.ts'
import { createSource, maxZoomOf } from './tiles.ts'

/** What lies below everything else on a map. */
export interface Ground {
  space: Space
  /** A plain colour has none. */
  createLayer?: () => BaseLayer
  source?: TileImage
  /** The whole picture; the earth has no edges. */
  extent?: Extent
  /** Whatever is asked goes before the limits that maps on a screen have. */
  createView: (options?: ViewOptions) => View
}

/** Its element, for it alone may turn grey. */
const ground_class = '_ground'

/** Where maps start that have nothing to show. */
const marseille: Coordinate = [5.39057449011251, 43.310173305629576]
const COLOR_SIDE = 2000

export function createTileGround(
  map_baselayer: string | undefined,
  hear: { loaded: () => void; failed: () => void },
): Ground {
  const source: TileImage = createSource(map_baselayer)
  source.on('tileloadend', hear.loaded)
  source.on('tileloaderror', hear.failed)
  const space = spaceOf(map_baselayer)
  return {
    space,
    source,
    createLayer: () => new TileLayer({ source, className: ground_class }),
    createView: (options) =>
      new View({
        center: space.toMap(marseille as [number, number]),
        zoom: 6,
        minZoom: 3,
        maxZoom: maxZoomOf(map_baselayer),
        enableRotation: false,
        ...options,
      }),
  }
}

/** A picture, or a plain square that lets the colour behind it through. */
export function createPictureGround(picture?: Picture, caption = ''): Ground {
  const { width, height } = picture ?? { width: COLOR_SIDE, height: COLOR_SIDE }
  const extent: Extent = [0, 0, width, height]
  const projection = new Projection({
    code: picture ? 'custom-image' : 'solid-color',
    units: 'pixels',
    extent,
  })
  return {
    space: spaceOf('color'),
    extent,
    createLayer:
      picture &&
      (() =>
        new ImageLayer({
          source: stillSource(picture, { projection, extent, caption }),
          className: ground_class,
        })),
    createView: (options) =>
      new View({
        projection,
        center: getCenter(extent),
        zoom: 1,
        maxZoom: 6,
        extent,
        constrainOnlyCenter: true,
        enableRotation: false,
        ...options,
      }),
  }
}

function stillSource(
  { image, width, height }: Picture,
  { projection, extent, caption }: { projection: Projection; extent: Extent; caption: string },
) {
  return new ImageSource({
    attributions: escapeMarkup(withoutTags(caption).trim()) || undefined, // they are drawn as markup
    projection,
    loader: () =>
      Promise.resolve({
        image,
        extent,
        resolution: [width / image.width, height / image.height],
        pixelRatio: 1,
      }),
  })
}
