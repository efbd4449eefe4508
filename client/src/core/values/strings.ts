/** Lower case without accents, so that "élève" is found by "eleve". */
export function normalizeStringForSearch(text?: string) {
  return (text ?? '')
    .toLowerCase()
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
}

export function twoStringsMatch(reference?: string, typed?: string) {
  return normalizeStringForSearch(reference).startsWith(normalizeStringForSearch(typed))
}

export function twoStringsSearch(reference?: string, typed?: string) {
  return normalizeStringForSearch(reference).includes(normalizeStringForSearch(typed))
}

/** The words of a formatted text; its field may hold a list. */
export function withoutTags(markup: unknown): string {
  const text = String(markup)
  if (!/[<&]/.test(text)) return text
  return new DOMParser().parseFromString(closeLooks(text), 'text/html').body.textContent ?? ''
}

const looks = '(b|big|code|em|font|i|s|small|strike|strong|tt|u)(?=[\\s/>]|&gt;)'
const look = new RegExp(`(</?)${looks}`, 'gi')
const disguised_look = new RegExp(`((?:<|&lt;)/?)x-${looks}`, 'g')

/**
 * Stored markup in which each look ends with its paragraph. Browsers begin those that were left open anew in all that follow:
 * a few kilobytes would become millions of elements, and stop the page of everybody who sees them.
 */
export function closeLooks(markup: string): string {
  const disguised = markup.replace(look, '$1x-$2')
  if (disguised === markup) return markup
  const { body } = new DOMParser().parseFromString(`<body>${disguised}`, 'text/html')
  return body.innerHTML.replace(disguised_look, '$1$2')
}

export function cleanUpString(text: string) {
  return text.trim()
}

/** Digits and small letters for short identifiers. */
export const getRandomString = (length = 3) =>
  Array.from({ length }, () => Math.floor(Math.random() * 36).toString(36)).join('')
