const escapes = /\\(?:([\da-f]{1,6})(?:\r\n|\s)?|(.))?/gi

/** Styles as browsers understand them, whatever signs were written as numbers. */
const read = (styles: string) =>
  styles.replace(escapes, (_sign, code, letter = '') =>
    code ? String.fromCodePoint(Math.min(parseInt(code, 16), 0x10ffff)) : letter,
  )

/**
 * Whether styles have browsers tell the address of the page to whoever sends a picture or a typeface. By it a private book
 * opens, whose sheet and texts may be copies of somebody else's.
 */
export const tellsAddress = (styles: string) => /referrer-policy/i.test(read(styles))

const own_picture = /url\(\s*("data:[^"\\]*"|'data:[^'\\]*'|data:[^"'()\\\s]*)\s*\)/gi

/**
 * Whether a value of a sheet brings something from another site. That would hear what stands in the book: a typeface for each
 * sign is only asked for where the sign is.
 */
export function loadsFromElsewhere(property: string, value: string): boolean {
  const others = value.replace(own_picture, '')
  // a quote or a note may have hidden where one ends
  const text = read(/["'\\]|\/\*/.test(others) ? value : others).replace(/[\t\r\n]/g, '')
  const may_load = property.startsWith('--') || /(url|src|image|image-set)\(/i.test(text)
  return may_load && /(https?|wss?|ftp):|[\\/]{2}/i.test(text.replaceAll(`${location.origin}/`, '/'))
}

/** Whether a selector asks for a piece of an address: many together would spell it. */
export const spellsAddress = (selector: string) =>
  /(src|srcset|poster|href)\s*(\*=|\|=|\^=\s*["']?[^\s"'\]#][^\s"'\]]{8}|\$=\s*["']?[^\s"'\]]*\/)/i.test(
    read(selector),
  )
