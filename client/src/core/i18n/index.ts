import { readonly, ref, shallowReactive } from 'vue'
import { language_codes, type LanguageCode } from '#common/languages.ts'
import { loadLate } from '../page/late.ts'
import { firstLanguage, has_all_texts, loadTexts, type Catalogue, type English } from './catalogues.ts'
import { compose, escapeMarkup, type Values } from './compose.ts'

export type { Values }
export type MessageKey = keyof English

const catalogues = shallowReactive<Partial<Record<LanguageCode, Catalogue>>>({})
const current = ref<LanguageCode>('en')

/** The language in which texts, dates and numbers are shown. */
export const language = readonly(current)

/** The text of a key. What it names in braces must be given, and a `count` where it has plural forms. */
export function t<Key extends MessageKey>(key: Key, ...[values]: Given<Key>): string {
  return compose(find(key) ?? key, values)
}

/** The text of a value known only at run time, such as a media type; one without a text shows as itself. */
export function tValue(value: string | undefined, prefix = ''): string {
  if (!value) return ''
  return find(prefix + value) ?? value
}

/** The text of a key as markup: its own tags stay, the values put into it are escaped. */
export function tMarkup(key: string, values?: Values): string {
  const text = find(key)
  return text === undefined ? escapeMarkup(key) : compose(text, values, escapeMarkup)
}

function find(key: string): string | undefined {
  for (const catalogue of [catalogues[current.value], catalogues.en]) {
    if (catalogue && Object.hasOwn(catalogue, key)) return catalogue[key as MessageKey]
  }
}

let first_texts = Promise.resolve()

/** Resolves once the first texts are there, or can't be had. */
export const textsArrived = () => first_texts

/** Starts in the language chosen earlier, else in the browser's. Until its texts arrive, keys show as themselves. */
export function i18n(): Promise<void> {
  current.value = firstLanguage()
  const loaded = changeLocale(current.value)
  first_texts = loaded.catch(() => {})
  return loaded
}

/** Changes everything on screen at once; when the texts can't be loaded, nothing changes. */
export async function changeLocale(new_lang: LanguageCode): Promise<void> {
  const catalogue = await loadLate(() => loadTexts(new_lang))
  current.value = new_lang
  catalogues[new_lang] = catalogue
  document.documentElement.lang = new_lang
  localStorage.setItem('language', new_lang)
  if (!has_all_texts.includes(new_lang)) catalogues.en = await loadTexts('en')
}

/** Every key with its text in each language that has one. */
export async function findMissingTranslations() {
  const found: Record<string, Partial<Record<LanguageCode, string>>> = {}
  for (const code of language_codes) {
    const catalogue = await loadTexts(code).catch(() => ({}))
    for (const [key, text] of Object.entries(catalogue)) (found[key] ??= {})[code] = text
  }
  return found
}

/** Names in braces, read from the English text, so that a caller who forgets one gets a type error. */
type Names<Text> = Text extends `${string}{${infer Name}}${infer Rest}` ? Name | Names<Rest> : never
type Needs<Key extends MessageKey> =
  | Names<English[Key]>
  | (English[Key] extends `${string}|${string}` ? 'count' : never)
  | (Key extends 'hide_already_present_medias' ? 'count' : never) // plural in the other languages only
type Given<Key> = Key extends MessageKey
  ? [Needs<Key>] extends [never]
    ? []
    : [values: { [Name in Needs<Key>]: Name extends 'count' ? number : string | number }]
  : never
