/*
 * Turns the modules of a view into what a map draws: `pinsOf` makes the numbered pins, and
 * `linesOf` joins those same pins in their order. Both take their colour from `colorOf`, so a line
 * matches its pins.
 */
import { isPictureGround, placeOnEarth, positionOf } from '#common/places.ts'
import type { PublicationRecord, SectionRecord } from '#common/publications.ts'
import { getFirstThumbURLForMedia } from '@/core/medias/media-urls.ts'
import type { MapLine } from '@/map/pins/createLineLayer.ts'
import { default_pin_color } from '@/map/pins/pin-drawing.ts'
import type { MapPin } from '@/map/pins/pin.ts'
import { firstMedia, getModulesForSection } from '../structure/lookups.ts'

const PIN_PICTURE = 50

/**
 * An empty colour falls back to the default too, not just an absent one.
 */
export const colorOf = (view?: SectionRecord) => view?.section_color || default_pin_color

export type ViewPin = MapPin & Required<Pick<MapPin, 'path' | 'index'>>

/** The modules of a view that have a place, numbered in their order. */
export function pinsOf(publication: PublicationRecord, view?: SectionRecord): ViewPin[] {
  // Pixels of a former picture are nowhere on the earth.
  const find = isPictureGround(view?.map_baselayer) ? positionOf : placeOnEarth
  // Modules without a usable position drop out here, before numbers are given, so the numbers have
  // no gaps.
  const placed = getModulesForSection({ publication, section: view }).flatMap(({ _module }) => {
    const position = find(_module.location)
    return position ? [{ module: _module, position }] : []
  })
  return placed.map(({ module, position }, place) => {
    const index = place + 1
    // Stays empty without the preview setting or without a picture to show; the pin then falls
    // back to its icon.
    const thumb =
      view?.all_pins_icon === 'media_preview' &&
      getFirstThumbURLForMedia({ file: firstMedia(module) || undefined, resolution: PIN_PICTURE })
    return {
      ...position,
      path: module.$path,
      module,
      index,
      color: colorOf(view),
      label: [view?.link_pins && index, module.pin_name].filter(Boolean).join(' • '),
      ...(thumb ? { pin_preview: 'media_preview', first_media_thumb: thumb } : { pin_preview: 'icon' }),
    }
  })
}

export function linesOf(pins: readonly ViewPin[], view?: SectionRecord): MapLine[] {
  // A line needs two ends, so a single pin gives none.
  if (!view?.link_pins || pins.length < 2) return []
  return [{ color: colorOf(view), coordinates: pins.map(({ longitude, latitude }) => [longitude, latitude]) }]
}
