import { codeOf } from '#common/errors.ts'
import { api } from '../api.ts'
import { hub } from '../hub.ts'
import { holdPage } from './hold-page.ts'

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

/** Ends what was begun: where the connection breaks before a last step, that one is made as soon as it is back. */
export async function untilDone<T>(step: () => Promise<T>): Promise<T> {
  const { signal } = new AbortController()
  const release = holdPage()
  try {
    for (let tries = 0; ; tries++) {
      try {
        return await step()
      } catch (error) {
        if (codeOf(error) !== 'ERR_NETWORK') throw error
        await connectionBack({ tries, signal })
      }
    }
  } finally {
    release()
  }
}
