import { computed, onBeforeUnmount, onMounted, shallowReactive } from 'vue'

/** The capture views of the page, from the first opened to the last. */
const views = shallowReactive<symbol[]>([])

/** Devices film for one view at a time: the one opened last has the camera, and the one behind gets it back. */
export function useCameraTurn() {
  const view = Symbol('capture')
  onMounted(() => views.push(view))
  onBeforeUnmount(() => views.splice(views.indexOf(view), 1))
  return computed(() => views.at(-1) === view)
}
