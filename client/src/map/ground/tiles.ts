/*
 * Builds the tile source for a ground from its stored name. `createSource` looks the name up in a
 * table of functions and otherwise falls back to a general map, which depends on whether a key is
 * at hand.
 */
import type TileImage from 'ol/source/TileImage.js'
import OSM from 'ol/source/OSM.js'
import StadiaMaps from 'ol/source/StadiaMaps.js'
import WMTS from 'ol/source/WMTS.js'
import WMTSTileGrid from 'ol/tilegrid/WMTS.js'
import { app_infos } from '@/core/page/app-infos.ts'

/** Pages opened from a disk have no address by which the service would know them: they bring a key. */
function keyForStadia() {
  const needs_key = app_infos.page_is_standalone_html && location.protocol === 'file:'
  // An empty key becomes undefined too, so `createSource` then falls back to OSM.
  return (needs_key && app_infos.stadia_maps_api_key) || undefined
}

const stadia = (layer: string) =>
  new StadiaMaps({ layer, retina: layer !== 'stamen_watercolor', apiKey: keyForStadia() })

const half_of_the_world = 20037508
/**
 * Resolutions and matrix ids share their index, so both lists must keep the same length. Each
 * level halves the one before: 156543.03 metres a pixel at 0, about 78271.52 at 1.
 */
const ign = (layer: string, format: string) =>
  new WMTS({
    url: 'https://data.geopf.fr/wmts',
    layer,
    format,
    matrixSet: 'PM',
    style: 'normal',
    crossOrigin: 'anonymous',
    projection: 'EPSG:3857',
    tileGrid: new WMTSTileGrid({
      origin: [-half_of_the_world, half_of_the_world],
      resolutions: Array.from({ length: 20 }, (_, level) => 156543.03392804103 / 2 ** level),
      matrixIds: Array.from({ length: 20 }, (_, level) => String(level)),
    }),
  })

/**
 * Functions, so that a source is made, and the key looked up, when a map asks for it.
 */
const sources: Record<string, () => TileImage> = {
  stadia_alidade_smooth: () => stadia('alidade_smooth'),
  stadia_alidade_smooth_dark: () => stadia('alidade_smooth_dark'),
  stadia_toner: () => stadia('stamen_toner'),
  stadia_watercolor: () => stadia('stamen_watercolor'),
  IGN_SAT: () => ign('ORTHOIMAGERY.ORTHOPHOTOS', 'image/jpeg'),
  IGN_MAP: () => ign('GEOGRAPHICALGRIDSYSTEMS.PLANIGNV2', 'image/png'),
}

/** The tiles of a ground; a name that nobody knows any more gives the usual map. */
export function createSource(map_baselayer = 'OSM'): TileImage {
  // `hasOwn` keeps a name such as `toString` from finding an inherited function.
  const source = Object.hasOwn(sources, map_baselayer) && sources[map_baselayer]
  if (source) return source()
  return keyForStadia() ? stadia('osm_bright') : new OSM({ wrapX: false })
}

export const maxZoomOf = (map_baselayer = '') => (map_baselayer.includes('IGN') ? 18 : 21)
