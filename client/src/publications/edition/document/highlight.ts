import type { HLJSApi } from 'highlight.js'
import { shallowRef } from 'vue'
import { loadLate } from '@/core/page/late.ts'

/** Few texts hold programs. The first one that does brings it, and is rendered again when it is here. */
const highlighter = shallowRef<HLJSApi>()
let coming: Promise<unknown> | undefined

/** A program's text as markup with its words marked; nothing when its language isn't known. */
export function highlight(code: string, language: string): string {
  if (!language) return ''
  coming ??= loadLate(() => import('highlight.js/lib/common')).then(
    (library) => (highlighter.value = library.default),
    () => (coming = undefined),
  )
  if (!highlighter.value?.getLanguage(language)) return ''
  return highlighter.value.highlight(code, { language, ignoreIllegals: true }).value
}
