import { computed, ref, watch, type Ref } from 'vue'
import type { Picture } from './useAnimation.ts'

/** The picture that is looked at, by its name: others may change the list. While the camera is live, it is the last. */
export function useSelection(pictures: Ref<Picture[]>, show_live_feed: Ref<boolean | undefined>) {
  const name = ref<string>()
  /** Where it was, for when somebody removes it. */
  let last_place = 0

  const place = computed(() =>
    show_live_feed.value ? pictures.value.length - 1 : pictures.value.findIndex(({ m }) => m === name.value),
  )
  const selected = computed((): Picture | undefined => pictures.value[place.value])

  function select(picture: Picture | undefined) {
    name.value = picture?.m
    show_live_feed.value = !picture
  }
  const goTo = (wanted: number) => select(pictures.value[wanted])

  function previous() {
    if (pictures.value.length)
      goTo(show_live_feed.value ? pictures.value.length - 1 : Math.max(0, place.value - 1))
  }
  /** Behind the last picture is the camera. */
  const next = () => show_live_feed.value || goTo(place.value + 1)

  watch(place, (now) => {
    if (now === -1 && !show_live_feed.value) goTo(last_place)
    else last_place = now
  })

  return { place, selected, select, goTo, previous, next }
}
