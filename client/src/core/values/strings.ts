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
  const cheap = disguiseLooks(text).replace(/<(audio|video)/gi, '<span')
  return new DOMParser().parseFromString(cheap, 'text/html').body.textContent ?? ''
}

export const looks = ['b', 'big', 'code', 'em', 'font', 'i', 's', 'small', 'strike', 'strong', 'tt', 'u']
const look = new RegExp(`(</?)(?=(${looks.join('|')})[\\s/>])`, 'gi')

/**
 * Markup whose looks are unknown elements. Browsers begin those that were left open anew in all paragraphs that follow:
 * a few kilobytes would become millions of elements, and stop the page of everybody who sees them.
 */
export const disguiseLooks = (markup: string) => markup.replace(look, '$1x-')

export function cleanUpString(text: string) {
  return text.trim()
}

/** Digits and small letters for short identifiers. */
export const getRandomString = (length = 3) =>
  Array.from({ length }, () => Math.floor(Math.random() * 36).toString(36)).join('')
