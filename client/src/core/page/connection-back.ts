import { api } from '../api.ts'
import { hub } from '../hub.ts'

const FIRST_PAUSE = 2000

/**
 * Resolves once the server can be reached again. It may take a while until a broken connection is noticed, so each
 * of the `tries` waits longer than the one before. An aborted `signal` ends the wait.
 */
export function connectionBack({ tries, signal }: { tries: number; signal: AbortSignal }): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => api.connected && stop(), FIRST_PAUSE * 2 ** tries)
    hub.on('socketio.connect', stop)
    signal.addEventListener('abort', stop)

    function stop() {
      clearTimeout(timer)
      hub.off('socketio.connect', stop)
      signal.removeEventListener('abort', stop)
      resolve()
    }
  })
}
