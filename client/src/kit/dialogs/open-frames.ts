import { computed, getCurrentInstance, onBeforeUnmount, onMounted, shallowReactive } from 'vue'
import { hub } from '@/core/hub.ts'

/** The dialogs on screen, from the lowest to the one on top. */
const frames = shallowReactive<{ marker: Node; askAboutChanges: () => boolean }[]>([])

/** Lets the uppermost dialog ask that holds unsaved changes. Answers whether there is one. */
export const askAboutChanges = () => Boolean(frames.findLast((frame) => frame.askAboutChanges()))

/** Whether a dialog is open that was placed in this element, however far away it is drawn. */
export const hasOpenDialog = (element: Element) => frames.some(({ marker }) => element.contains(marker))

/** Whether somebody is at work in an element: it has the focus, or one of its dialogs is open. */
export const isInUse = (element: Element) =>
  element.contains(document.activeElement) || hasOpenDialog(element)

/** Counts a dialog among the open ones for as long as its component lives, and gives the focus back after it. */
export function useOpenFrame(askAboutChanges = () => false) {
  const { vnode } = getCurrentInstance()!
  /** A dialog leaves a mark where it was placed. */
  const frame = {
    get marker() {
      return vnode.el as Node
    },
    askAboutChanges,
  }
  /** What had the focus, then all that it stands in. */
  const openers: HTMLElement[] = []

  onMounted(() => {
    for (let element = document.activeElement; element; element = element.parentElement)
      openers.push(element as HTMLElement)
    frames.push(frame)
    hub.emit('modal.is_opened')
  })
  onBeforeUnmount(() => {
    frames.splice(frames.indexOf(frame), 1)
    hub.emit('modal.is_closed')
    // What lies behind a dialog takes the focus only once it is awake again.
    setTimeout(() => {
      const place = openers.find(({ isConnected }) => isConnected)
      if (!place || document.activeElement !== document.body) return
      if (place === openers[0] || place.hasAttribute('tabindex')) return place.focus()
      // The list from which something new was opened may be gone: the Tab key goes on where it stood.
      place.tabIndex = -1
      place.focus({ preventScroll: true })
      place.removeAttribute('tabindex')
    })
  })

  return { is_on_top: computed(() => frames.at(-1) === frame) }
}
