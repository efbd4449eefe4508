import { useResizeObserver } from '@vueuse/core'
import { computed, ref, watch, type Ref } from 'vue'
import { is_captured } from '@/core/page/publication-ready.ts'
import { root } from '@/core/root.ts'

const CANVAS_ZOOM = 0.6

/** How large pages are drawn. A narrow window shows them one below the other, as wide as it is. */
export function usePageScale({
  view,
  is_canvas,
  page_width,
}: {
  view: Readonly<Ref<HTMLElement | null>>
  /** There, people change the scale themselves. */
  is_canvas: boolean
  page_width: () => number | undefined
}) {
  const width = ref(Infinity)
  useResizeObserver(view, () => (width.value = view.value!.clientWidth))

  const is_single = computed(() =>
    is_canvas ? root.is_mobile_view : width.value < 1.2 * (page_width() ?? 0),
  )
  const zoom = ref(is_canvas ? CANVAS_ZOOM : 1)
  watch([width, page_width, is_single], ([width, page_width, is_single]) => {
    if (!page_width || is_captured || (is_canvas && !is_single)) return
    zoom.value = Math.min(1, width / (page_width * (is_single ? 1 : 2)))
  })
  return { zoom, is_single }
}
