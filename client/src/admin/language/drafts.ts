import { ref } from 'vue'
import type { LanguageCode } from '#common/languages.ts'
import type { findMissingTranslations } from '@/core/i18n/index.ts'

export type Texts = Awaited<ReturnType<typeof findMissingTranslations>>
type Drafts = Partial<Record<LanguageCode, Record<string, string>>>

const STORED_AS = 'translations_to_share'

/** Translations drafted on this device; they stay in the browser until their author shares them. */
export function useDrafts() {
  const drafts = ref(readDrafts())

  function change(next: Drafts) {
    drafts.value = next
    localStorage.setItem(STORED_AS, JSON.stringify(next))
  }

  return {
    drafts,
    draftOf: (code: LanguageCode, key: string) => drafts.value[code]?.[key] ?? '',
    saveDraft: (code: LanguageCode, key: string, text: string) =>
      change({ ...drafts.value, [code]: { ...drafts.value[code], [key]: text } }),
    eraseDrafts: () => change({}),
  }
}

function readDrafts(): Drafts {
  try {
    const stored = JSON.parse(localStorage.getItem(STORED_AS) ?? '{}')
    return Object(stored) === stored ? stored : {}
  } catch {
    return {}
  }
}

export type Missing = ReturnType<typeof lackingIn>[number]

/** The keys without a text in a language, with their texts in the others. */
export const lackingIn = (texts: Texts, code: LanguageCode) =>
  Object.entries(texts)
    .filter(([, by_language]) => by_language[code] === undefined)
    .map(([key, by_language]) => ({ key, texts: by_language }))
