import { wait } from '@/core/values/wait.ts'

/** People rest so long between two words, but not between two letters. */
const REST_MS = 300

let last_key = -Infinity
addEventListener('keydown', () => (last_key = performance.now()), { capture: true })

/** Lets whoever writes go first: every piece of a long work would hold up their letters. Resolves with a new frame. */
export async function typingRests(): Promise<void> {
  const left = last_key + REST_MS - performance.now()
  if (left > 0) {
    await wait(left)
    return typingRests()
  }
  await new Promise(requestAnimationFrame)
}
