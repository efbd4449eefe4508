import { useTimeoutFn } from '@vueuse/core'
import { computed, shallowRef, watch } from 'vue'

const RESTS_AFTER_MS = 1000
/** Where a whole class writes, nothing ever rests. */
const LONGEST_WAIT_MS = 10_000

/** Follows a value for which much has to be done, as soon as it has rested: people may be typing. */
export function useRested<T>(source: () => T) {
  const now = computed(source)
  const rested = shallowRef(now.value)
  const rest = useTimeoutFn(follow, RESTS_AFTER_MS, { immediate: false })
  const patience = useTimeoutFn(follow, LONGEST_WAIT_MS, { immediate: false })
  function follow() {
    rest.stop()
    patience.stop()
    rested.value = now.value
  }
  watch(now, () => {
    rest.start()
    if (!patience.isPending.value) patience.start()
  })
  return rested
}
