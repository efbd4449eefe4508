import { until } from '@vueuse/core'
import { ref } from 'vue'
import { holdPage } from './hold-page.ts'
import { saveBeforeReload } from './late.ts'

/**
 * For a queue that outlasts its screen: sends what waits in it, in one run at a time. The browser asks before it leaves
 * the page meanwhile. Whoever logs out waits until everything has arrived, also for the line: nobody could log in without
 * one. And what was refused when a login ended is sent with the next.
 */
export function keepSending(isWaiting: () => boolean, sendAll: () => Promise<void>) {
  const is_running = ref(false)
  holdPage(isWaiting)
  saveBeforeReload(run)

  async function run() {
    if (is_running.value || !isWaiting()) return until(is_running).toBe(false)
    is_running.value = true
    await sendAll().finally(() => (is_running.value = false))
  }

  return { is_running, run }
}
