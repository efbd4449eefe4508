/*
 * Ties a window listener to a condition: it is added when the condition turns true, at once if it
 * already is, and removed on the next change or when the watcher stops.
 */
import { watch, type WatchSource } from 'vue'

/** Listens to the page only while something is open. */
export function listenWhile<Name extends keyof WindowEventMap>(
  condition: WatchSource<boolean>,
  name: Name,
  listener: (event: WindowEventMap[Name]) => void,
  options?: AddEventListenerOptions,
) {
  watch(
    condition,
    (is_true, _before, onCleanup) => {
      if (!is_true) return
      window.addEventListener(name, listener, options)
      onCleanup(() => window.removeEventListener(name, listener, options))
    },
    { immediate: true },
  )
}
