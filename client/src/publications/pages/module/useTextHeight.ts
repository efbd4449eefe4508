import { ref, watch, type Ref } from 'vue'

/** How high a module's text is as it is laid out, also while somebody writes. */
export function useTextHeight(content: Ref<HTMLElement | null>, is_text: Ref<boolean>) {
  const height = ref(0)
  const measure = () => {
    const areas = [...(content.value?.querySelectorAll<HTMLElement>('.ql-editor') ?? [])]
    height.value = Math.max(0, ...areas.map((area) => area.offsetHeight))
  }
  watch(
    [content, is_text],
    ([element, is_text], _before, onCleanup) => {
      const text = is_text && element?.querySelector('._collaborativeEditor3')
      if (!text) return
      const observer = new ResizeObserver(measure)
      observer.observe(text)
      onCleanup(() => observer.disconnect())
    },
    { flush: 'post' },
  )
  return height
}
