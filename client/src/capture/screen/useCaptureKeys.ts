import { onBeforeUnmount, onMounted, type Ref } from 'vue'
import { root } from '@/core/root.ts'
import { isKeyFor } from '@/kit/panes/whose-key.ts'

export type CaptureKey = 'previous' | 'next' | 'press' | 'remove'

const keys: Record<string, CaptureKey> = {
  w: 'previous',
  z: 'previous',
  ArrowLeft: 'previous',
  s: 'next',
  ArrowRight: 'next',
  a: 'press',
  q: 'press',
  ' ': 'press',
  Backspace: 'remove',
  Delete: 'remove',
}

/** Hears the keys of a capture screen wherever the focus is, unless something else wants them. */
export function useCaptureKeys(
  view: Ref<HTMLElement | null>,
  act: (key: CaptureKey) => void,
  {
    is_active = () => true,
    in_dialogs = false,
  }: {
    is_active?: () => boolean
    /** Also acts within a dialog, as long as no other lies above it. */
    in_dialogs?: boolean
  } = {},
) {
  /** Somebody else has answered it already. */
  let taken_key: string | undefined

  function find(event: KeyboardEvent): CaptureKey | undefined {
    if (!is_active() || (!in_dialogs && root.modal_is_opened)) return
    return isKeyFor(view.value, event) ? keys[event.key] : undefined
  }

  /** The page would scroll by the space bar. */
  function keepPageStill(event: KeyboardEvent) {
    // Enter, held down, would press one button after the other as they come.
    if (event.repeat && event.key === 'Enter' && view.value?.contains(event.target as Node))
      event.preventDefault()
    taken_key = event.defaultPrevented ? event.key : undefined
    if (!taken_key && find(event)) event.preventDefault()
  }

  function release(event: KeyboardEvent) {
    const found = event.key === taken_key ? undefined : find(event)
    if (found) act(found)
  }

  // All listen on the document: a key that brings other buttons to the screen doesn't press them as well.
  const listeners = [
    ['keydown', keepPageStill],
    ['keyup', release],
  ] as [string, EventListener][]
  onMounted(() => {
    // The space bar would press again the button that somebody opened the camera with, and close it.
    const opener = document.activeElement
    if (opener instanceof HTMLElement && opener.matches('button:not(:focus-visible)')) opener.blur()

    for (const listener of listeners) document.addEventListener(...listener)
  })
  onBeforeUnmount(() => {
    for (const listener of listeners) document.removeEventListener(...listener)
  })
}
