import { ref, watch, type Ref } from 'vue'

/** Whether an element is in sight or will soon be scrolled to. */
export function useNearWindow(element: Ref<HTMLElement | undefined>) {
  const is_near = ref(false)
  watch(element, (element, _before, onCleanup) => {
    if (!element) return
    const observer = new IntersectionObserver(
      (changes) => (is_near.value = changes.at(-1)!.isIntersecting),
      // Panes scroll by themselves, which `rootMargin` alone doesn't foresee.
      { rootMargin: '100%', scrollMargin: '100%' } as IntersectionObserverInit,
    )
    observer.observe(element)
    onCleanup(() => observer.disconnect())
  })
  return is_near
}
