import type OlMap from 'ol/Map.js'
import { computed, shallowRef, watch } from 'vue'
import type { Position } from '#common/places.ts'
import type { ContentPath } from '#common/records.ts'
import { pointOf, type Space } from '../ground/space.ts'
import type { Framing } from '../useFraming.ts'
import { createMarkerLayer } from './createMarkerLayer.ts'
import type { MapPin } from './pin.ts'

/** What the popup stands on: a pin, or a place that somebody chose. */
interface Opened {
  position: Position
  coordinate: number[]
  path?: ContentPath
  message?: string
}

interface Options {
  map: OlMap
  framing: Framing
  space: () => Space
  pins: () => readonly MapPin[]
  /** Which pin is open is kept by whoever uses the map; here it is only asked for. */
  opened_pin_path: () => ContentPath | undefined
  askForPin: (path?: ContentPath) => void
  /** More than a few words are shown on a chosen place. */
  is_high: () => boolean
}

/** The place on which the popup of a map stands. The map glides there. */
export function useOpenedPlace(options: Options) {
  const { map, framing, space, pins, opened_pin_path, askForPin, is_high } = options
  const marker = createMarkerLayer()
  const opened = shallowRef<Opened>()

  const opened_pin = computed(() => pins().find(({ path }) => path && path === opened.value?.path))
  const opened_module = computed(() => opened_pin.value?.module)
  /** The place of a media that is being chosen has its pin at once. */
  const stands_on_pin = computed(() => {
    const { path, position } = opened.value ?? {}
    const isThere = (pin: MapPin) =>
      pin.longitude === position?.longitude && pin.latitude === position.latitude
    return path !== undefined || pins().some(isThere)
  })

  function open({ position, ...what }: Omit<Opened, 'coordinate'>, to_zoom?: number) {
    const coordinate = space().toMap(pointOf(position))
    opened.value = { position, coordinate, ...what }
    marker.place(what.path ? undefined : coordinate)
    const height = map.getSize()?.[1] ?? 0
    const room = opened_module.value || is_high() ? Math.min(innerHeight * 0.4, height - 80) + 60 : 150
    framing.glideTo(coordinate, { to_zoom, lower: Math.max(0, room - height / 2) })
  }

  function close() {
    opened.value = undefined
    marker.place()
    if (opened_pin_path()) askForPin()
  }

  watch(opened_pin_path, (path) => {
    // A place that was chosen meanwhile stays.
    if (!path) return opened.value?.path && close()
    const pin = pins().find((pin) => pin.path === path)
    if (pin) open({ position: pin, path }, pin.module?.zoom_level || undefined)
  })

  // Somebody else may move the pin, or take it away; the popup goes along, the map stays where it is.
  watch(opened_pin, (pin) => {
    if (!opened.value?.path) return
    if (!pin) return close()
    opened.value = { ...opened.value, position: pin, coordinate: space().toMap(pointOf(pin)) }
  })

  return { marker_layer: marker.layer, opened, opened_module, stands_on_pin, open, close }
}
