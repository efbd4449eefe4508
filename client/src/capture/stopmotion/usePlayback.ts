import { onScopeDispose, ref } from 'vue'
import { wait } from '@/core/values/wait.ts'
import type { Picture } from './useAnimation.ts'

export const frame_rates = [2, 4, 8, 15, 24, 30]

/** A picture that comes later than this makes the rest of the film wait instead of hurry. */
const PATIENCE = 100

/** Shows pictures in turn, each for its time. */
export function usePlayback({
  pictures,
  frame_rate,
  show,
}: {
  pictures: () => Picture[]
  frame_rate: () => number
  /** Resolves once the picture is on the screen. */
  show: (place: number) => Promise<void>
}) {
  const is_playing = ref(false)
  let latest = 0

  async function play({ from = 0, loops = false } = {}) {
    const run = ++latest
    is_playing.value = true
    let due = performance.now()
    for (let place = from; ; place++) {
      if (place >= pictures().length) {
        if (!loops || pictures().length === 0) break
        place = 0
      }
      await show(place)
      if (run !== latest) return
      const now = performance.now()
      if (now > due + PATIENCE) due = now
      due += (pictures()[place]?.d ?? 0) * (1000 / frame_rate())
      await wait(due - now)
      if (run !== latest) return
    }
    is_playing.value = false
  }

  function stop() {
    latest++
    is_playing.value = false
  }
  onScopeDispose(stop)

  return { is_playing, play, stop }
}
