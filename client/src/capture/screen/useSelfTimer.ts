import { computed, onScopeDispose, reactive, ref } from 'vue'

/** Counts down before a capture, when it is switched on. */
export function useSelfTimer(capture: () => void) {
  const timer = reactive({ enabled: false, seconds: 5 })
  /** What the countdown shows; nothing while none runs. */
  const remaining = ref<number>()
  let countdown: ReturnType<typeof setInterval> | undefined

  function cancel() {
    clearInterval(countdown)
    remaining.value = undefined
  }

  /** The camera's button: starts the countdown, ends one that runs, or captures at once. */
  function press() {
    if (remaining.value !== undefined) return cancel()
    if (!timer.enabled) return capture()
    const ends_at = performance.now() + timer.seconds * 1000
    remaining.value = timer.seconds
    countdown = setInterval(() => {
      remaining.value = Math.round((ends_at - performance.now()) / 1000)
      if (remaining.value > 0) return
      cancel()
      capture()
    }, 1000)
  }

  onScopeDispose(cancel)
  return {
    timer,
    remaining,
    is_counting_down: computed(() => remaining.value !== undefined),
    press,
    cancel,
  }
}
