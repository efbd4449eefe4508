import { isOwnMachine } from '#common/addresses.ts'

/** How another device, or this one, may reach the server. */
export type AccessKind = 'domain' | 'local_network' | 'local'
export type AccessLinks = Partial<Record<AccessKind, string[]>>

/**
 * The addresses under which a page can be reached. The given one always stays: the page was opened under it. One with
 * a name serves everybody; numbers and `localhost` are joined by the addresses that the server knows of itself.
 */
export function linksTo(link: string, local_ips: string[]): AccessLinks {
  const { hostname } = new URL(link, location.href)
  const kind = kindOf(hostname)
  if (kind === 'domain') return { domain: [link] }
  const others = local_ips.filter((ip) => ip !== hostname).map((ip) => withHost(link, ip))
  if (kind === 'local_network') return { local_network: [link, ...others] }
  return { ...(others.length && { local_network: others }), local: [link] }
}

function kindOf(hostname: string): AccessKind {
  if (isOwnMachine(hostname)) return 'local'
  // Browsers write every form of a number as four parts.
  return /^(\d+(\.\d+){3}|\[.*\])$/.test(hostname) ? 'local_network' : 'domain'
}

function withHost(link: string, hostname: string) {
  const url = new URL(link, location.href)
  url.hostname = hostname
  return url.href
}
