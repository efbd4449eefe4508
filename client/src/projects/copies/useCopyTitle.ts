import { ref, watch } from 'vue'
import { t } from '@/core/i18n/index.ts'

/** The title of a copy as it is typed, and whether the original goes. What is moved as it is has no "Copy of" to bear. */
export function useCopyTitle(proposed_title: string) {
  const title = ref(proposed_title)
  const moves = ref(false)
  watch(moves, () => {
    const original = proposed_title.replace(`${t('copy_of')} `, '')
    if (moves.value && title.value === proposed_title) title.value = original
    else if (!moves.value && title.value === original) title.value = proposed_title
  })
  return { title, moves }
}
