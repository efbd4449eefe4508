import { watch, type Ref, type WatchSource } from 'vue'
import { scrollerOf } from '@/kit/layout/scroller-of.ts'

/**
 * While entries of a list come, move, grow and go, whatever somebody holds stays under their hand: it keeps its place
 * in the window, the focus and the cursor. Browsers take these from an element that the page moves.
 */
export function useSteadyHold({
  list,
  changes,
  edited,
}: {
  list: Ref<HTMLElement | null>
  changes: WatchSource[]
  /** What is being changed, even if nothing in it has the focus: fingers give none to buttons. */
  edited: () => HTMLElement | null | undefined
}) {
  let giveBack = () => {}
  watch(changes, () => (giveBack = hold()))
  watch(changes, () => giveBack(), { flush: 'post' })

  function hold() {
    const focused = document.activeElement
    const has_focus = focused instanceof HTMLElement && list.value?.contains(focused)
    const held = has_focus ? focused : edited()
    if (!held) return () => {}
    // Its tools may stick to the window's edge; the entry itself tells where it stands.
    const entry = held.closest('[data-entry]') ?? held
    const { top } = entry.getBoundingClientRect()
    const putCursorBack = cursorIn(held)

    return () => {
      if (!entry.isConnected) return
      if (has_focus && held.isConnected && document.activeElement !== held) {
        held.focus({ preventScroll: true })
        putCursorBack()
      }
      const way = entry.getBoundingClientRect().top - top
      // even the same place would end a scroll that is under way, such as to a new module
      if (way) (scrollerOf(entry) ?? document.scrollingElement!).scrollTop += way
    }
  }
}

function cursorIn(held: HTMLElement) {
  const selection = document.getSelection()
  if (!selection?.anchorNode || !held.contains(selection.anchorNode)) return () => {}
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
  return () => selection.setBaseAndExtent(anchorNode, anchorOffset, focusNode ?? anchorNode, focusOffset)
}
