import { computed, type Ref } from 'vue'
import { move as moveInPlace } from '@/core/lists.ts'

/** Edits a list of which only some entries are shown; the others keep their places. */
export function useListEdit<T>(list: Ref<T[]>, isShown: (entry: T) => boolean = () => true) {
  const shown = computed(() => list.value.filter(isShown))

  function add(...entries: T[]) {
    const fresh = entries.filter((entry, place) => entries.indexOf(entry) === place)
    list.value = [...list.value, ...fresh.filter((entry) => !list.value.includes(entry))]
  }

  function remove(...entries: T[]) {
    list.value = list.value.filter((entry) => !entries.includes(entry))
  }

  /** Moves a shown entry to the place of another; both places count shown entries only. */
  function move(from: number, to: number) {
    const reordered = [...shown.value]
    moveInPlace(reordered, from, to)
    list.value = list.value.map((entry) => (isShown(entry) ? reordered.shift()! : entry))
  }

  return { shown, add, remove, move }
}
