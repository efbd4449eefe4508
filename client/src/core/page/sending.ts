import { until } from '@vueuse/core'
import { ref } from 'vue'
import { hub } from '../hub.ts'
import { keepPage } from './hold-page.ts'
import { saveBeforeReload } from './late.ts'

/**
 * For a queue that outlasts its screen: sends what waits in it, in one run at a time. Whoever logs out waits for it, also
 * for the line: nobody could log in without one. What was refused stays on the page, and is sent again once the line is
 * back or somebody has logged in.
 */
export function keepSending(isWaiting: () => boolean, sendAll: () => Promise<void>) {
  const is_running = ref(false)
  /** While something waits. */
  let holds: (() => void)[] = []

  function hold() {
    hub.on('socketio.connect', run)
    return [keepPage(isWaiting), saveBeforeReload(run), () => hub.off('socketio.connect', run)]
  }

  async function run() {
    if (is_running.value) return until(is_running).toBe(false)
    if (!holds.length) holds = hold()
    is_running.value = true
    await sendAll().finally(() => (is_running.value = false))
    if (isWaiting()) return
    for (const letGo of holds) letGo()
    holds = []
  }

  return { is_running, run }
}
