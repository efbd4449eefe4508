import type { Hub } from '../hub.ts'

const FIRST_PAUSE = 2000
const LONGEST_PAUSE = 30_000

/**
 * Resolves once the server can be reached again. It may take a while until a broken connection is noticed, so each
 * of the `tries` waits longer than the one before. An aborted `signal` ends the wait.
 */
export const waitForConnection =
  ({ hub, isConnected }: { hub: Hub; isConnected: () => boolean }) =>
  ({ tries, signal }: { tries: number; signal?: AbortSignal }): Promise<void> =>
    new Promise((resolve) => {
      const timer = setTimeout(
        () => isConnected() && stop(),
        Math.min(FIRST_PAUSE * 2 ** tries, LONGEST_PAUSE),
      )
      hub.on('socketio.connect', stop)
      signal?.addEventListener('abort', stop)

      function stop() {
        clearTimeout(timer)
        hub.off('socketio.connect', stop)
        signal?.removeEventListener('abort', stop)
        resolve()
      }
    })
