import { useResizeObserver } from '@vueuse/core'
import { ref, type Ref } from 'vue'

/** How high an element is, kept current. */
export function useHeight(element: Ref<HTMLElement | null>) {
  const height = ref(0)
  useResizeObserver(element, () => (height.value = element.value?.offsetHeight ?? 0))
  return height
}
