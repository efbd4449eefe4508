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

/** The words of a formatted text. */
export function withoutTags(markup: string) {
  if (!/[<&]/.test(markup)) return markup
  return new DOMParser().parseFromString(markup, 'text/html').body.textContent ?? ''
}

export function cleanUpString(text: string) {
  return text.trim()
}

/** Three characters for short identifiers. */
export function getRandomString() {
  return Math.random().toString(36).slice(2, 5).padEnd(3, '0')
}
