import { computed, shallowRef, watch } from 'vue'
import type { FileRecord } from '#common/records.ts'
import { api } from '../api.ts'
import { awaited } from '../page/publication-ready.ts'

/** No browser shows longer ones in a useful way. */
const longest = 16_000_000

/** More than fits into any preview. */
const preview_length = 10_000
const preview_pieces = 400

/** A list that draws hundreds of whole texts stands still, and so it does with thousands of lines or elements in each. */
export const beginningOf = (text: string) =>
  text
    .slice(0, preview_length)
    .split(/(?=[<\n])/, preview_pieces)
    .join('')

/**
 * The text of a media. Those for which its list had no room are fetched here, so that only what is shown travels; of a
 * preview, the beginning. It is undefined while it comes, and when it can't be shown.
 */
export function useText(file: () => FileRecord, { is_preview = (): boolean => false } = {}) {
  const fetched = shallowRef<{ path: string; text?: string }>()
  const own = computed(() => (fetched.value?.path === file().$path ? fetched.value : undefined))

  const fetchText = async (media: FileRecord) => {
    if (!is_preview() && (media.$infos?.size ?? 0) > longest) return undefined
    return api.getText({ media, bytes: is_preview() ? 2 * preview_length : undefined }).catch(() => undefined)
  }
  watch(
    () => file().$content === undefined && `${file().$path} ${file().$date_modified}`,
    async (is_missing, _before, onCleanup) => {
      if (!is_missing) return
      let is_outdated = false
      onCleanup(() => (is_outdated = true))
      const media = file()
      const text = await awaited(fetchText(media))
      if (!is_outdated) fetched.value = { path: media.$path, text: text ?? own.value?.text }
    },
    { immediate: true },
  )

  const all = computed(() => file().$content ?? own.value?.text)
  const text = computed(() => (is_preview() && all.value ? beginningOf(all.value) : all.value))

  return {
    text,
    is_whole: computed(() => text.value === all.value),
    /** It is there to be opened by itself. */
    has_failed: computed(() => own.value !== undefined && own.value.text === undefined),
  }
}
