import type { en } from './en/index.ts'

export type English = typeof en
export type Catalogue = Partial<Record<keyof English, string>>
export type LanguageCode = (typeof codes)[number]

export const codes = ['fr', 'en', 'it'] as const

const load: Record<LanguageCode, () => Promise<Catalogue>> = {
  fr: async () => (await import('./fr/index.ts')).fr,
  en: async () => (await import('./en/index.ts')).en,
  it: async () => (await import('./it/index.ts')).it,
}

const arriving: Partial<Record<LanguageCode, Promise<Catalogue>>> = {}

/** The texts of a language. After a failure, the next who needs them tries again. */
export const loadTexts = (code: LanguageCode) =>
  (arriving[code] ??= load[code]().catch((error) => {
    delete arriving[code]
    throw error
  }))

/** The language chosen earlier, else the browser's. */
export const firstLanguage = (): LanguageCode =>
  codes.find((code) => code === localStorage.getItem('language')) ??
  codes.find((code) => navigator.language.includes(code)) ??
  'en'
