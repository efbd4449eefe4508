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
  return new DOMParser().parseFromString(text, 'text/html').body.textContent ?? ''
}

export function cleanUpString(text: string) {
  return text.trim()
}

/** Three characters for short identifiers. */
export function getRandomString() {
  return Math.random().toString(36).slice(2, 5).padEnd(3, '0')
}
