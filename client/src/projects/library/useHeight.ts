import { onBeforeUnmount, ref, watch, type Ref } from 'vue'

/** How high an element is, kept current. */
export function useHeight(element: Ref<HTMLElement | null>) {
  const height = ref(0)
  const size_watch = new ResizeObserver(() => (height.value = element.value?.offsetHeight ?? 0))
  watch(element, (now) => {
    size_watch.disconnect()
    if (now) size_watch.observe(now)
  })
  onBeforeUnmount(() => size_watch.disconnect())
  return height
}
