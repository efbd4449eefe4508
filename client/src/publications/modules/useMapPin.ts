import { computed, inject, nextTick, onBeforeUnmount, onMounted, ref, type Ref } from 'vue'
import { positionOf } from '#common/places.ts'
import type { ModuleRecord } from '#common/publications.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { hub, onHub } from '@/core/hub.ts'
import { telling } from '@/core/telling/tell-failure.ts'
import { scrollerOf } from '@/kit/layout/scroller-of.ts'

/** What the map of a publication says about its modules; only maps provide it. */
export interface MapOptions {
  opened_pin_path?: ContentPath
  pins_infos: {
    path: ContentPath
    index: number
    color?: string
    pin_preview?: string
    pin_preview_src?: string
  }[]
  default_view_color?: string
}

/** A module's place on the map around it; nothing where there is no map. */
export function useMapPin({
  module,
  marker,
  isReading,
}: {
  module: () => ModuleRecord
  /** An element at the top of the module. */
  marker: Ref<HTMLElement | null>
  /** Nobody is led away from the place on which they work. */
  isReading: () => boolean
}) {
  const getMapOptions = inject<(() => MapOptions) | undefined>('$getMapOptions', undefined)
  if (!getMapOptions) return undefined

  const path = () => module().$path
  const openPin = () => hub.emit('publication.map.openPin', path())

  const has_place = computed(() => positionOf(module().location) !== undefined)
  const is_open = computed(() => getMapOptions().opened_pin_path === path())
  const picture = computed(
    () => getMapOptions().pins_infos.find((pin) => pin.path === path())?.pin_preview_src,
  )

  const is_picking = ref(false)
  function pick() {
    is_picking.value = true
    hub.emit('publication.map.disableTools')
  }
  onHub('publication.map.click', async ({ longitude, latitude }) => {
    if (!is_picking.value) return
    try {
      await save({ location: { longitude, latitude } })
    } catch {
      return // It was told; another click may do.
    }
    is_picking.value = false
    await nextTick() // the map learns of the new place
    if (marker.value) openPin() // else another view is open by now
  })

  const save = (new_meta: Fields) => telling(() => api.updateMeta({ path: path(), new_meta }))

  /** Reading on opens one pin after the other: each as its module comes to the top of what scrolls. */
  let observer: IntersectionObserver | undefined
  onMounted(() => {
    const margin = marker.value && getComputedStyle(marker.value.closest('section')!).scrollMarginTop
    let has_begun = false
    observer = new IntersectionObserver(
      (changes) => {
        // Where it stands at first is nobody's reading.
        if (!has_begun) has_begun = true
        else if (changes.at(-1)!.isIntersecting && isReading() && has_place.value && !is_open.value) openPin()
      },
      { root: scrollerOf(marker.value!), rootMargin: `${margin || '-10%'} 0% -80% 0%` },
    )
    observer.observe(marker.value!)
  })
  onBeforeUnmount(() => observer?.disconnect())

  return {
    has_place,
    is_open,
    picture,
    open: openPin,
    is_picking,
    pick,
    stopPicking: () => (is_picking.value = false),
    save,
  }
}

export type MapPin = NonNullable<ReturnType<typeof useMapPin>>
