import { computed, provide } from 'vue'
import type { ContentPath } from '#common/records.ts'
import { default_pin_color, pinImage } from '@/map/pins/pin-drawing.ts'
import type { MapOptions } from '../modules/useMapPin.ts'
import type { ViewPin } from './view-contents.ts'

/** Lets the modules below know that there is a map beside them, and which pin on it is theirs. */
export function provideLegend(
  pins: () => readonly ViewPin[],
  opened_pin_path = (): ContentPath | undefined => undefined,
) {
  const pins_infos = computed(() =>
    pins().map(({ path, index, color, pin_preview }) => ({
      path,
      index,
      color,
      pin_preview,
      // Of thousands, only those near the window are ever drawn.
      get pin_preview_src() {
        return pinImage({ color, number: index })
      },
    })),
  )
  provide('$getMapOptions', (): MapOptions => ({
    opened_pin_path: opened_pin_path(),
    pins_infos: pins_infos.value,
    default_view_color: default_pin_color,
  }))
}
