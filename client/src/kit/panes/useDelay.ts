import { onScopeDispose } from 'vue'

/** One action at a time that waits: starting again replaces it, and it never outlives its component. */
export function useDelay() {
  let timer: ReturnType<typeof setTimeout> | undefined

  function cancel() {
    clearTimeout(timer)
    timer = undefined
  }

  function start(action: () => void, ms: number) {
    cancel()
    timer = setTimeout(() => {
      timer = undefined
      action()
    }, ms)
  }

  onScopeDispose(cancel)
  return { start, cancel, isWaiting: () => timer !== undefined }
}
