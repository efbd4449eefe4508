import { watchDebounced } from '@vueuse/core'
import { shallowRef } from 'vue'

const RESTS_AFTER_MS = 1000
/** Where a whole class writes, nothing ever rests. */
const LONGEST_WAIT_MS = 10_000

/** Follows a value for which much has to be done, as soon as it has rested: people may be typing. */
export function useRested<T>(source: () => T) {
  const rested = shallowRef(source())
  watchDebounced(source, (now) => (rested.value = now), {
    debounce: RESTS_AFTER_MS,
    maxWait: LONGEST_WAIT_MS,
  })
  return rested
}
