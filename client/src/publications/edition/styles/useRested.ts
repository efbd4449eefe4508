import { onScopeDispose, shallowRef, watch } from 'vue'

const RESTS_AFTER_MS = 1000

/** Follows a value for which much has to be done, as soon as it has rested: people may be typing. */
export function useRested<T>(source: () => T) {
  const rested = shallowRef(source())
  let resting: ReturnType<typeof setTimeout> | undefined
  watch(source, (now) => {
    clearTimeout(resting)
    resting = setTimeout(() => (rested.value = now), RESTS_AFTER_MS)
  })
  onScopeDispose(() => clearTimeout(resting))
  return rested
}
