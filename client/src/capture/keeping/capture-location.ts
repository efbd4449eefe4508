import { ref, watch } from 'vue'
import { positionOf } from '#common/places.ts'
import type { Place } from '#common/records.ts'

const key = 'location_to_add_to_medias'

/** The place that every capture of this browser is marked with, until somebody takes it out. */
export const capture_location = ref(read())

watch(capture_location, (place) => {
  if (place) localStorage.setItem(key, JSON.stringify(place))
  else localStorage.removeItem(key)
})

function read(): Place | undefined {
  try {
    const place = JSON.parse(localStorage.getItem(key) ?? 'null')
    return positionOf(place) && place
  } catch (error) {
    console.warn('The place for captures can’t be read', error)
  }
}
