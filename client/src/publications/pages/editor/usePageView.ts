import { nextTick, useTemplateRef, watch, type Ref } from 'vue'
import { hub } from '@/core/hub.ts'
import type PanZoom3 from '../../viewport/PanZoom3.vue'
import type { Geometry } from '../ddr/geometry.ts'

/** What is in sight of the `shown` pages. Gives the function that shows something on one of them. */
export function usePageView(scale: Ref<number>, shown: () => unknown) {
  const viewport = useTemplateRef<InstanceType<typeof PanZoom3>>('viewport')
  const view = useTemplateRef<HTMLElement>('view')
  const row = useTemplateRef<HTMLElement>('row')

  /** The middle of the row, which is never wider than the window until somebody chooses another scale. */
  let fitted = scale.value
  async function bringIntoView() {
    await nextTick()
    if (!view.value || !row.value) return
    const { clientWidth: width } = view.value
    if (scale.value === fitted) scale.value = fitted = Math.min(1, width / row.value.offsetWidth)
    await nextTick()
    viewport.value?.scrollTo((row.value.offsetWidth - width / scale.value) / 2, 0)
  }
  // The row is made anew for other pages, after the last ones are gone.
  let seen: unknown
  watch(row, (element) => {
    if (!element || seen === shown()) return
    seen = shown()
    void bringIntoView()
  })

  /** What is in sight already doesn't move. */
  function showModule({ x, y, width, height }: Geometry, side: number) {
    const sheet = row.value!.children[side] as HTMLElement
    const { left, top } = sheet.getBoundingClientRect()
    const window = view.value!.getBoundingClientRect()
    const [start_x, start_y] = [left + x * scale.value, top + y * scale.value]
    const is_in_sight =
      start_x >= window.left &&
      start_y >= window.top &&
      start_x + width * scale.value <= window.right &&
      start_y + height * scale.value <= window.bottom
    if (!is_in_sight) hub.emit('panzoom.panTo', { x: sheet.offsetLeft + x, y: sheet.offsetTop + y })
  }

  return showModule
}
