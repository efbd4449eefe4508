import { computed, nextTick, ref, watch, type Ref } from 'vue'
import { hasOpenDialog, isInUse } from '../dialogs/open-frames.ts'

const AT_FIRST = 24
/** As many as a tablet draws without a stutter. */
const STEP = 6

/**
 * What to draw of a long list: a few rows at first, and more each time that the element below them comes near the window.
 * A list that a search has made short starts anew. A row in which somebody is at work stays, wherever others put its entry.
 */
export function useGrowing<Entry>({
  entries,
  keyOf,
  list,
  below,
}: {
  entries: () => readonly Entry[]
  /** Each row bears it as `data-key`. */
  keyOf: (entry: Entry) => string
  /** The element that holds the rows, and nothing else. */
  list: Ref<HTMLElement | undefined>
  below: Ref<HTMLElement | undefined>
}) {
  const drawn = ref(AT_FIRST)

  const rows = computed<Entry[]>((before = []) => {
    const elements = [...(list.value?.children ?? [])] as HTMLElement[]
    const keysOfThose = (are: (element: Element) => boolean) =>
      new Set(elements.filter(are).map((element) => element.dataset.key!))
    const in_use = keysOfThose(isInUse)
    const shown = entries().filter((entry, place) => place < drawn.value || in_use.has(keyOf(entry)))
    const keys = new Set(shown.map(keyOf))
    const with_dialog = keysOfThose(hasOpenDialog)
    const left = before.filter((entry) => !keys.has(keyOf(entry)) && with_dialog.has(keyOf(entry)))
    return [...shown, ...left]
  })
  const rest = computed(() => Math.max(0, entries().length - drawn.value))

  watch(
    () => entries().length,
    (now) => {
      if (now <= AT_FIRST) drawn.value = AT_FIRST
    },
  )
  watch(below, (element, _before, onCleanup) => {
    if (!element) return
    const observer = new IntersectionObserver(
      async (changes) => {
        if (!changes.at(-1)!.isIntersecting) return
        drawn.value += STEP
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

  return { rows, rest }
}
