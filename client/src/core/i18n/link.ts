/** An address as people read it: without scheme and final slash. */
export const shown = (address: string) => address.replace(/^https?:\/\/|\/$/g, '')

/** A link for texts shown as markup; it opens in a new tab. */
export function link(address: string, { text = shown(address), title = '' } = {}) {
  return `<a href="${address}" target="_blank"${title && ` title="${title}"`}>${text}</a>`
}
