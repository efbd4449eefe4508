import { ref } from 'vue'
import { isWriting } from '@/core/page/writing.ts'
import { wait } from '@/core/values/wait.ts'

/** A finger that taps twice has done so by then. */
export const DOUBLE_TAP = 500

/**
 * For what makes something, and tells what fails: whoever taps twice wants one of it, however quick or slow the server is.
 * `show` leads there, unless they write somewhere by then.
 */
export function oneAtATime<Wish extends unknown[], Made>(
  make: (...wish: Wish) => Promise<Made>,
  show?: (made: Made) => void,
) {
  const is_busy = ref(false)
  async function run(...wish: Wish) {
    if (is_busy.value) return
    is_busy.value = true
    const making = make(...wish).then((made) => isWriting() || show?.(made))
    await Promise.allSettled([making, wait(DOUBLE_TAP)])
    is_busy.value = false
  }
  return { is_busy, run }
}
