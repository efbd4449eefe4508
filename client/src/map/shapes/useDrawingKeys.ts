import { onBeforeUnmount, onMounted, type Ref } from 'vue'
import { tools } from './tools.ts'
import type { DrawingTools } from './useDrawing.ts'

/** The keys of the drawing tools. They work while no button, field or dialog wants them. */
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
    const act = can_edit() && acts[event.key]
    if (!act || event.repeat || event.ctrlKey || event.metaKey || event.altKey) return
    const target = event.target as Element
    if (target.closest('button, a, summary, input, select, textarea, [contenteditable], .ql-editor')) return
    if (widget.value?.closest('[inert]')) return
    act()
    // Otherwise the space bar would scroll the page as well.
    event.preventDefault()
  }
  onMounted(() => document.addEventListener('keydown', listen))
  onBeforeUnmount(() => document.removeEventListener('keydown', listen))
}
