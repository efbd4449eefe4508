import { computed, onScopeDispose, reactive, ref } from 'vue'
import { saveBeforeReload } from '@/core/page/late.ts'
import { useWakeLock } from '@/core/page/wake-lock.ts'

const TICK = 250

/** Takes a picture every few seconds. It goes by the clock: browsers slow down the timers of pages in the background. */
export function useTimelapse(take: () => void) {
  const timelapse = reactive({ enabled: false, seconds: 2 })
  /** Seconds until the next picture; nothing while none is to come. */
  const until_next_picture = ref<number>()
  const is_lapsing = computed(() => until_next_picture.value !== undefined)
  let taken_at = 0
  let timer: ReturnType<typeof setInterval>

  function start() {
    taken_at = performance.now()
    until_next_picture.value = timelapse.seconds
    timer = setInterval(tick, TICK)
  }

  function tick() {
    const interval = timelapse.seconds * 1000
    const passed = performance.now() - taken_at
    if (passed >= interval) {
      taken_at += Math.floor(passed / interval) * interval
      take()
    }
    until_next_picture.value = Math.ceil((taken_at + interval - performance.now()) / 1000)
  }

  function stop() {
    clearInterval(timer)
    until_next_picture.value = undefined
  }

  useWakeLock(() => is_lapsing.value)
  onScopeDispose(stop)
  // a slow line would never be done with its pictures
  onScopeDispose(saveBeforeReload(async () => stop()))
  return { timelapse, until_next_picture, is_lapsing, start, stop }
}
