import { nextTick, ref, watch, type Ref } from 'vue'

/**
 * How many entries of a long list to draw: a few at first, and more each time that the element below them comes near
 * the window. A list that a search has made short starts anew.
 */
export function useGrowing(length: () => number, below: Ref<HTMLElement | undefined>, step = 24) {
  const drawn = ref(step)

  watch(length, (now) => {
    if (now <= step) drawn.value = step
  })
  watch(below, (element, _before, onCleanup) => {
    if (!element) return
    const observer = new IntersectionObserver(
      async (changes) => {
        if (!changes.at(-1)!.isIntersecting) return
        drawn.value += step
        await nextTick()
        // It tells again whether there is still room.
        observer.unobserve(element)
        observer.observe(element)
      },
      { rootMargin: '100%' },
    )
    observer.observe(element)
    onCleanup(() => observer.disconnect())
  })

  return drawn
}
