import { language_codes, type LanguageCode } from '#common/languages.ts'
import { app_infos } from '../page/app-infos.ts'
import type { en } from './en/index.ts'
import { withSites } from './own-sites.ts'

export type English = typeof en
export type Catalogue = Partial<Record<keyof English, string>>

const load: Record<LanguageCode, () => Promise<Catalogue>> = {
  fr: async () => (await import('./fr/index.ts')).fr,
  en: async () => (await import('./en/index.ts')).en,
  it: async () => (await import('./it/index.ts')).it,
}

const arriving: Partial<Record<LanguageCode, Promise<Catalogue>>> = {}

/** The others show the English text where they lack one. */
export const has_all_texts: LanguageCode[] = ['en', 'fr']

/** The texts of a language. After a failure, the next who needs them tries again. */
export const loadTexts = (code: LanguageCode) =>
  (arriving[code] ??= load[code]().then(withOwnSites, (error) => {
    delete arriving[code]
    throw error
  }))

/** A few texts lead to where the program is at home. They change in their place: copying all of them took longer. */
function withOwnSites(texts: Catalogue): Catalogue {
  const changed = texts as Record<string, string>
  for (const key in changed)
    if (changed[key]!.includes('⟦')) changed[key] = withSites(changed[key]!, app_infos.sites)
  return texts
}

/** A page that is printed speaks as whoever prints it. */
function languageOfPrint() {
  const query = new URLSearchParams(location.search)
  return query.has('captured_as') ? query.get('language') : undefined
}

/** The language chosen earlier, else the browser's. */
export const firstLanguage = (): LanguageCode =>
  language_codes.find((code) => code === languageOfPrint()) ??
  language_codes.find((code) => code === localStorage.getItem('language')) ??
  language_codes.find((code) => navigator.language.includes(code)) ??
  'en'
