import { ref, watch } from 'vue'
import { t } from '@/core/i18n/index.ts'

/** The title of a copy as it is typed, and whether the original goes. What is moved as it is has no "Copy of" to bear. */
export function useCopyTitle(proposed_title: string) {
  // "Copy of" makes long titles longer than the field takes. No half emoji stays at the end.
  const proposed = proposed_title.slice(0, 60).replace(/[\ud800-\udbff]$/, '')
  const original = proposed_title.replace(`${t('copy_of')} `, '')
  const title = ref(proposed)
  const moves = ref(false)
  watch(moves, () => {
    if (moves.value && title.value === proposed) title.value = original
    else if (!moves.value && title.value === original) title.value = proposed
  })
  return { title, moves }
}
