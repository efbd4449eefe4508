import { watch } from 'vue'

/** Keeps the screen on while something runs that would end with it. Devices that can't are left alone. */
export function useWakeLock(is_needed: () => boolean) {
  watch(
    is_needed,
    (needed, _before, onCleanup) => {
      if (!needed || !navigator.wakeLock) return
      let lock: Promise<WakeLockSentinel | void> | undefined
      // A page that was hidden has lost its lock.
      const request = () => {
        if (document.visibilityState === 'visible')
          lock = navigator.wakeLock.request('screen').catch(() => {})
      }
      request()
      document.addEventListener('visibilitychange', request)
      onCleanup(() => {
        document.removeEventListener('visibilitychange', request)
        lock?.then((sentinel) => sentinel?.release())
      })
    },
    { immediate: true },
  )
}
