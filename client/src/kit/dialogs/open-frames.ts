import { computed, onBeforeUnmount, onMounted, shallowReactive } from 'vue'
import { hub } from '@/core/hub.ts'

/** The dialogs on screen, from the lowest to the one on top. */
const frames = shallowReactive<symbol[]>([])

/** Counts a dialog among the open ones for as long as its component lives, and gives the focus back after it. */
export function useOpenFrame() {
  const frame = Symbol('dialog')
  let opener: Element | null = null

  onMounted(() => {
    opener = document.activeElement
    frames.push(frame)
    hub.emit('modal.is_opened')
  })
  onBeforeUnmount(() => {
    frames.splice(frames.indexOf(frame), 1)
    hub.emit('modal.is_closed')
    // What lies behind a dialog takes the focus only once it is awake again.
    setTimeout(() => {
      if (opener instanceof HTMLElement && document.activeElement === document.body) opener.focus()
    })
  })

  return { is_on_top: computed(() => frames.at(-1) === frame) }
}
