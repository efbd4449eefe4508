const escapes = /\\(?:([\da-f]{1,6})(?:\r\n|\s)?)?/gi

/**
 * Whether styles have browsers tell the address of the page to whoever sends a picture or a typeface. By it a private book
 * opens, whose sheet and texts may be copies of somebody else's.
 */
export const tellsAddress = (styles: string) =>
  /referrer-policy/i.test(
    styles.replace(escapes, (_sign, code) => (code ? String.fromCharCode(parseInt(code, 16)) : '')),
  )
