/*
 * Turns pointer events on a grid area into new grid lines. A press records the pointer, the area
 * as it was and the starting point; moves recompute the lines from these, and a release passes
 * them to `onChange` if they differ. `held` is the shared state: while it is set, further presses
 * and the events of other pointers are ignored.
 */
import { ref, type Ref } from 'vue'
import type { GridArea } from '#common/publications.ts'
import { moveArea, resizeArea, type Cell, type GridSize } from './areas.ts'

type Kind = 'move' | 'resize'
type Lines = Partial<GridArea>

interface Options {
  grid: Ref<HTMLElement | null>
  size: () => GridSize
  /** Told once, when somebody lets go of an area that has changed. */
  onChange: (id: string, lines: Lines) => void
}

const newLines = { move: moveArea, resize: resizeArea }

/** One finger, pen or mouse moves an area by whole cells, or pulls at its corner. */
export function useGridGesture({ grid, size, onChange }: Options) {
  const held = ref<{ pointer: number; area: GridArea; lines: Lines; kind: Kind }>()
  let from = { x: 0, y: 0 }

  function press(event: PointerEvent, area: GridArea, kind: Kind) {
    if (event.button !== 0 || held.value) return
    from = { x: event.clientX, y: event.clientY }
    held.value = { pointer: event.pointerId, area, lines: {}, kind }
    ;(event.currentTarget as Element).setPointerCapture(event.pointerId)
  }

  function move({ pointerId, clientX, clientY }: PointerEvent) {
    if (held.value?.pointer !== pointerId) return
    const { area, kind } = held.value
    // Counted from the pressed area and the whole distance, not from the last lines, so rounding
    // errors don't add up.
    held.value.lines = newLines[kind](area, cellsBetween(clientX - from.x, clientY - from.y), size())
  }

  // With its gap, each column takes (width + gap) / columns: at width 390, gap 10 and 4 columns
  // that is 100 pixels, so 160 pixels give 1.6, rounded to 2.
  function cellsBetween(x: number, y: number): Cell {
    const { width, height } = grid.value!.getBoundingClientRect()
    const gap = parseFloat(getComputedStyle(grid.value!).columnGap) || 0
    const { columns, rows } = size()
    return {
      column: Math.round((x * columns) / (width + gap)),
      row: Math.round((y * rows) / (height + gap)),
    }
  }

  function release({ pointerId }: PointerEvent) {
    if (held.value?.pointer !== pointerId) return
    const { area, lines } = held.value
    held.value = undefined
    // Without a move `lines` is still empty, so a mere click reports nothing.
    const is_changed = Object.entries(lines).some(([name, line]) => area[name as keyof GridArea] !== line)
    if (is_changed) onChange(area.id, lines)
  }

  /** The browser took the pointer, to scroll for instance: the area goes back. */
  function cancel({ pointerId }: PointerEvent) {
    if (held.value?.pointer === pointerId) held.value = undefined
  }

  return { held, press, listeners: { pointermove: move, pointerup: release, pointercancel: cancel } }
}
