import { onScopeDispose, ref, watch, type Ref } from 'vue'
import type { Point } from './camera.ts'

/** Marks what takes the pointer for itself: one finger, or the mouse, then doesn't pan. */
const KEEPS_POINTER = '.panzoom-exclude, input, select, textarea, [contenteditable=true]'
/** Nobody holds a pointer quite still: pixels that make no drag yet. */
const STILL: Record<string, number> = { mouse: 2, pen: 5, touch: 8 }
export const isDrag = (pointer_type: string, from: Point, to: Point) =>
  Math.hypot(to.x - from.x, to.y - from.y) > (STILL[pointer_type] ?? 0)

interface Press extends Point {
  /** Where the pointer has gone while nothing followed it yet. */
  latest: Point
  target: Element
  pans: boolean
}

interface Options {
  /** Whether the mouse pans; fingers always do. */
  mousePans: () => boolean
  /** The content follows the pointers: `by` since the last step, `stretch` times as large about `middle`. */
  onStep: (step: { by: Point; middle: Point; stretch: number }) => void
  /** A press that didn't move, on nothing that answers by itself. */
  onClick: () => void
}

/**
 * One pointer pans, two fingers zoom, also when they begin on something that one of them would move: that loses its
 * pointer and puts itself back.
 */
export function useGestures(frame: Ref<HTMLElement | undefined>, { mousePans, onStep, onClick }: Options) {
  const presses = new Map<number, Press>()
  const is_dragging = ref(false)

  function press(event: PointerEvent) {
    if (event.button !== 0) return
    const { pointerId, pointerType, clientX: x, clientY: y } = event
    const target = event.target as Element
    const may_pan = pointerType !== 'mouse' || mousePans()
    if (!presses.size) follow()
    const pans = may_pan && !target.closest(KEEPS_POINTER)
    presses.set(pointerId, { x, y, latest: { x, y }, target, pans })
    if (presses.size < 2) return
    event.stopPropagation()
    for (const held of presses.values()) Object.assign(held, held.latest)
    begin()
  }

  function begin() {
    is_dragging.value = true
    for (const id of presses.keys()) frame.value!.setPointerCapture(id)
  }

  function move({ pointerId, pointerType, clientX: x, clientY: y }: PointerEvent) {
    const press = presses.get(pointerId)
    if (!press) return
    press.latest = { x, y }
    if (!is_dragging.value) {
      if (!press.pans || !isDrag(pointerType, press, { x, y })) return
      begin()
    }
    const before = spread()
    Object.assign(press, { x, y })
    const now = spread()
    onStep({
      by: { x: now.middle.x - before.middle.x, y: now.middle.y - before.middle.y },
      middle: now.middle,
      stretch: before.width ? now.width / before.width : 1,
    })
  }

  function spread() {
    const [one, other = one] = [...presses.values()] as [Press, Press?]
    const middle = { x: (one.x + other.x) / 2, y: (one.y + other.y) / 2 }
    return { middle, width: Math.hypot(one.x - other.x, one.y - other.y) }
  }

  function release({ type, pointerId }: PointerEvent) {
    const press = presses.get(pointerId)
    if (!press) return
    presses.delete(pointerId)
    if (presses.size) return
    unfollow()
    const is_click = type === 'pointerup' && !is_dragging.value && press.pans
    is_dragging.value = false
    if (is_click && !press.target.closest('button, a')) onClick()
  }

  /** On the window, and before anybody else: what moves under the pointer keeps its events to itself. */
  function follow() {
    window.addEventListener('pointermove', move, true)
    window.addEventListener('pointerup', release, true)
    window.addEventListener('pointercancel', release, true)
  }
  function unfollow() {
    window.removeEventListener('pointermove', move, true)
    window.removeEventListener('pointerup', release, true)
    window.removeEventListener('pointercancel', release, true)
  }

  watch(frame, (element) => element?.addEventListener('pointerdown', press, true))
  onScopeDispose(unfollow)

  return { is_dragging }
}
