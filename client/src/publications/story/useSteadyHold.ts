import { onBeforeUpdate, onUpdated, type Ref } from 'vue'
import { scrollerOf } from '@/kit/layout/scroller-of.ts'

/**
 * While others add, move and remove entries of a list, whatever somebody holds stays under their hand: it keeps its
 * place in the window, the focus and the cursor. Browsers take these from an element that the page moves.
 */
export function useSteadyHold(list: Ref<HTMLElement | null>, edited: () => HTMLElement | null | undefined) {
  let hold: (() => void) | undefined

  onBeforeUpdate(() => {
    const focused = document.activeElement
    const has_focus = focused instanceof HTMLElement && list.value?.contains(focused)
    const held = has_focus ? focused : edited()
    if (!held) return void (hold = undefined)
    const { top } = held.getBoundingClientRect()
    const cursor = cursorIn(held)

    hold = () => {
      if (!held.isConnected) return
      if (has_focus && document.activeElement !== held) {
        held.focus({ preventScroll: true })
        cursor?.()
      }
      const scroller = scrollerOf(held) ?? document.scrollingElement!
      scroller.scrollTop += held.getBoundingClientRect().top - top
    }
  })
  onUpdated(() => hold?.())
}

/** Puts the cursor of a text back to where it is now. */
function cursorIn(held: HTMLElement) {
  const selection = document.getSelection()
  if (!selection?.anchorNode || !held.contains(selection.anchorNode)) return undefined
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
  return () => selection.setBaseAndExtent(anchorNode, anchorOffset, focusNode ?? anchorNode, focusOffset)
}
