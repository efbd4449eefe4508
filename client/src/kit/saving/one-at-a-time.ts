import { ref } from 'vue'
import { wait } from '@/core/values/wait.ts'

/** A finger that taps twice has done so by then. */
export const DOUBLE_TAP = 500

/** For what makes something: whoever taps twice wants one of it, however quick or slow the server is. */
export function oneAtATime<Wish extends unknown[]>(make: (...wish: Wish) => Promise<unknown>) {
  const is_busy = ref(false)
  async function run(...wish: Wish) {
    if (is_busy.value) return
    is_busy.value = true
    await Promise.allSettled([make(...wish), wait(DOUBLE_TAP)])
    is_busy.value = false
  }
  return { is_busy, run }
}
