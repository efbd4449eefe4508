import { until } from '@vueuse/core'
import { ref } from 'vue'
import { isWithin } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { closings } from '#common/shared-texts.ts'
import { hub } from '../hub.ts'
import { t, type MessageKey } from '../i18n/index.ts'
import { saveBeforeReload } from '../page/late.ts'
import { withoutTags } from '../values/strings.ts'
import { wait } from '../values/wait.ts'
import { closeToast, toast, toasts } from './toasts.ts'

/** What nobody stores any more, for its writer to copy. */
export const refused_texts = ref<{ why: string; text: string }[]>([])

interface Refusal {
  code: number
  path: ContentPath
  unstored: string
}

const being_told = ref(0)
saveBeforeReload(() => until(() => being_told.value + refused_texts.value.length).toBe(0))

/** What was removed from this page a moment ago. A text may have left the screen before its file went. */
const removed_here = new Set<ContentPath>()
function remember(path: ContentPath) {
  removed_here.add(path)
  setTimeout(() => removed_here.delete(path), 5000)
}
hub.on('hooks.deleteItem', ({ path }) => remember(path))
hub.on('hooks.deleteItems', ({ path, success }) => success.forEach((name) => remember(`${path}/${name}`)))

const reasons: Partial<Record<number, MessageKey>> = {
  [closings.removed]: 'text_was_removed',
  [closings.too_long]: 'text_too_long',
}

/** Says why nothing more is taken from an editor, or why it doesn't open, and shows what was `unstored` until then. */
export async function tellRefusal(refusal: Refusal) {
  being_told.value++
  await tell(refusal)
  being_told.value--
}

async function tell({ code, path, unstored }: Refusal) {
  if (code === closings.removed) {
    // whoever removed it themselves knows, as soon as their request is answered
    await wait(500)
    if ([...removed_here].some((removed) => isWithin(path, removed))) return
  }
  const why = t(reasons[code] ?? 'can_no_longer_work')
  if (unstored.trim()) {
    refused_texts.value.push({ why, text: unstored.trim() })
    for (const { id, message } of [...toasts]) if (message === why) closeToast(id)
  } else if (!refused_texts.value.some((told) => told.why === why)) toast.error(why, { delay: 8000 })
}

/** For a dialog that goes with its screen while somebody types there: a right or a login has ended, or a photo went. */
export function tellUnsaved(markup: string) {
  const text = withoutTags(markup.replaceAll('</p>', '\n</p>')).trim()
  if (text) refused_texts.value.push({ why: '', text })
}
