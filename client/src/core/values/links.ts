/** Exported pages are opened from a disk, and so are their own links. */
const safe_protocols = ['http:', 'https:', 'mailto:', location.protocol]

/**
 * The address of a link that somebody typed or that another device reported, when it may be opened:
 * the web, mail and our own pages; never a script.
 */
export function safeLink(link: unknown): string | undefined {
  if (typeof link !== 'string' || !link.trim()) return undefined
  try {
    const url = new URL(link.trim(), document.baseURI)
    return safe_protocols.includes(url.protocol) ? url.href : undefined
  } catch {
    return undefined
  }
}

export function openLink(link: unknown) {
  const address = safeLink(link)
  if (address) window.open(address, '_blank', 'noopener')
}
