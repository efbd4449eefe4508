import Sortable from 'sortablejs'
import { watch, type Ref } from 'vue'
import { keepFocus } from './keep-focus.ts'

const HANDLE = '[data-sort-handle]'

/**
 * Lets people move the entries of a list by a handle: with the pointer, or with the arrow keys while the handle has the
 * focus. Each entry is a direct child of the list; `move` changes the data, and the page follows.
 */
export function useSortable(
  list: Ref<HTMLElement | null | undefined>,
  move: (from: number, to: number) => void,
  {
    direction = 'vertical',
    delayOnTouchOnly = false,
  }: {
    direction?: 'vertical' | 'horizontal'
    /** Fingers scroll the list, and drag an entry that they hold for a moment. */
    delayOnTouchOnly?: boolean
  } = {},
) {
  watch(list, (element, _before, onCleanup) => {
    if (!element) return
    const sortable = Sortable.create(element, {
      handle: HANDLE,
      direction,
      delay: delayOnTouchOnly ? 250 : 0,
      delayOnTouchOnly,
      animation: 150,
      // Native drags would wake the page's drop zones.
      forceFallback: true,
      fallbackClass: 'sortable-follower',
      onEnd({ item, oldIndex, newIndex }) {
        if (oldIndex === undefined || newIndex === undefined || oldIndex === newIndex) return
        // Back where it was: the entries are the page's to arrange, from the data.
        element.insertBefore(item, element.children[oldIndex + Number(oldIndex > newIndex)] ?? null)
        move(oldIndex, newIndex)
      },
    })
    element.addEventListener('keydown', moveByKey)
    onCleanup(() => sortable.destroy())
  })

  function moveByKey(event: KeyboardEvent) {
    const by = { ArrowUp: -1, ArrowLeft: -1, ArrowDown: 1, ArrowRight: 1 }[event.key]
    const handle = (event.target as Element).closest<HTMLElement>(HANDLE)
    if (!by || !handle) return
    event.preventDefault()
    const entries = [...list.value!.children]
    const from = entries.findIndex((entry) => entry.contains(handle))
    if (from + by < 0 || from + by >= entries.length) return
    keepFocus(() => move(from, from + by))
  }
}
