import { onBeforeUnmount } from 'vue'

/** For what a dialog makes: whoever closes it while the line is away wants it no more. */
export function abortedOnClose(): AbortSignal {
  const closing = new AbortController()
  onBeforeUnmount(() => closing.abort())
  return closing.signal
}
