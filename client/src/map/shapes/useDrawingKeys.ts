import { onBeforeUnmount, onMounted, type Ref } from 'vue'
import { isKeyFor } from '@/kit/panes/whose-key.ts'
import { tools } from './tools.ts'
import type { DrawingTools } from './useDrawing.ts'

/** To the right, and up. */
const directions: Partial<Record<string, [number, number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, 1],
  ArrowDown: [0, -1],
}
/** The keys of the drawing tools. */
export function useDrawingKeys(
  widget: Ref<HTMLElement | null>,
  drawing: DrawingTools,
  can_edit: () => boolean,
) {
  const acts: Record<string, () => void> = {
    Backspace: drawing.remove,
    Delete: drawing.remove,
    Escape: drawing.abort,
    Enter: drawing.finish,
    ...Object.fromEntries(tools.map(({ shortcut, key }) => [shortcut, () => drawing.pick(key)])),
  }

  function listen(event: KeyboardEvent) {
    if (!can_edit() || !isKeyFor(widget.value, event)) return
    // Those opened on the whole screen lie in the map.
    if ((event.target as Element).closest('[role=dialog]')) return
    const [right, up] = directions[event.key] ?? []
    if (right !== undefined) {
      const by = event.shiftKey ? 1 : 10
      if (widget.value?.contains(event.target as Element) && drawing.moveBy(right * by, up! * by))
        event.preventDefault()
      return
    }
    const act = acts[event.key]
    if (!act || event.repeat) return
    act()
    // Otherwise the space bar would scroll the page as well.
    event.preventDefault()
  }
  onMounted(() => document.addEventListener('keydown', listen))
  onBeforeUnmount(() => document.removeEventListener('keydown', listen))
}
