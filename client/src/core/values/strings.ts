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
  // a browser needs a millisecond for each player, even for those that nobody will see
  const cheap = renameTags(text, (name) => (/^(style|script)$/.test(name) ? name : 'param'))
  return new DOMParser().parseFromString(`<body>${cheap}`, 'text/html').body.textContent ?? ''
}

/** Each "<" before a letter is seen as a tag, but those in values: older browsers stored the words of pictures so. */
export const renameTags = (markup: string, rename: (name: string) => string) =>
  markup.replace(
    /(<\/?)([a-z][^\s/<>]*)((?:[^<>]*?=\s*(?:"[^"]*"|'[^']*'))*)/gi,
    (_tag, start: string, name: string, values: string) =>
      start + rename(name.toLowerCase()) + values.replaceAll('<', '&lt;'),
  )

export function cleanUpString(text: string) {
  return text.trim()
}

/** Digits and small letters for short identifiers. */
export const getRandomString = (length = 3) =>
  Array.from({ length }, () => Math.floor(Math.random() * 36).toString(36)).join('')
