import { onScopeDispose, shallowRef, watch } from 'vue'

const RESTS_AFTER_MS = 1000
/** Where a whole class writes, nothing ever rests. */
const LONGEST_WAIT_MS = 10_000

/** Follows a value for which much has to be done, as soon as it has rested: people may be typing. */
export function useRested<T>(source: () => T) {
  const rested = shallowRef(source())
  let resting: ReturnType<typeof setTimeout> | undefined
  let waits_since: number | undefined
  watch(source, (now) => {
    clearTimeout(resting)
    waits_since ??= Date.now()
    const longest = waits_since + LONGEST_WAIT_MS - Date.now()
    resting = setTimeout(
      () => {
        waits_since = undefined
        rested.value = now
      },
      Math.min(RESTS_AFTER_MS, longest),
    )
  })
  onScopeDispose(() => clearTimeout(resting))
  return rested
}
