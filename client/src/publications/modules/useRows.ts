import { computed, ref } from 'vue'
import type { MetaFilename } from '#common/publications.ts'
import { placeBefore } from '../structure/change-list.ts'

/**
 * The rows of a list that adds modules above each of its own. One whose module somebody else removed stays for as long
 * as something is being made above it.
 */
export function useRows(names: () => readonly MetaFilename[]) {
  /** Above which module somebody is about to add something. */
  const busy = ref<MetaFilename>()

  const rows = computed<readonly MetaFilename[]>((former = []) => {
    const now = names()
    const left = former.findIndex((name) => name === busy.value)
    if (left === -1 || now.includes(busy.value!)) return now
    return now.toSpliced(placeBefore(now, former.slice(left + 1)), 0, busy.value!)
  })

  function toggle(name: MetaFilename, is_busy: boolean) {
    if (is_busy) busy.value = name
    else if (busy.value === name) busy.value = undefined
  }

  return { rows, busy, toggle }
}
