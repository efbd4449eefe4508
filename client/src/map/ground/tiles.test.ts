/*
 * Checks which address `createSource` gives for one tile, without loading anything. Names are
 * tried first, then the conditions under which a key is added.
 */
import { get } from 'ol/proj.js'
import { afterEach, expect, test, vi } from 'vitest'
import { app_infos } from '@/core/page/app-infos.ts'
import { createSource } from './tiles.ts'

/**
 * The tile is given as zoom, column and row, hence `5/16/11` in the addresses; 1 is the pixel
 * ratio.
 */
const addressOf = (map_baselayer?: string) =>
  createSource(map_baselayer).getTileUrlFunction()([5, 16, 11], 1, get('EPSG:3857')!)

// `app_infos` is one object shared by all tests: a key left in it would turn the usual map into
// another.
afterEach(() => {
  vi.unstubAllGlobals()
  Object.assign(app_infos, { page_is_standalone_html: false, stadia_maps_api_key: '' })
})

test.each([
  [undefined, /\/5\/16\/11\.png$/],
  ['from another time', /\/5\/16\/11\.png$/],
  ['stadia_toner', /\/tiles\/stamen_toner\/5\/16\/11@2x\.png$/],
  ['stadia_watercolor', /\/tiles\/stamen_watercolor\/5\/16\/11\.jpg$/],
  ['IGN_MAP', /\/wmts\?.*layer=GEOGRAPHICALGRIDSYSTEMS\.PLANIGNV2.*TileMatrix=5&TileCol=16&TileRow=11$/],
])('asks for the tiles of %s', (map_baselayer, address) => {
  expect(addressOf(map_baselayer)).toMatch(address)
})

test('only a page opened from a disk brings a key', () => {
  Object.assign(app_infos, { page_is_standalone_html: true, stadia_maps_api_key: 'k' })
  expect(addressOf('stadia_toner')).not.toContain('api_key')
  vi.stubGlobal('location', { protocol: 'file:' })
  expect(addressOf()).toMatch(/osm_bright\/5\/16\/11@2x\.png\?api_key=k$/)
})
