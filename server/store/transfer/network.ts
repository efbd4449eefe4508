import type { IncomingMessage } from 'node:http'
import { BlockList, isIP } from 'node:net'
import { networkInterfaces } from 'node:os'
import { runtime } from '../../runtime.ts'

/** Networks of the newer kind alone reach an address of the older one by another, which ends in it. */
function addOlder(list: BlockList, address: string, bits: number) {
  list.addSubnet(address, bits)
  list.addSubnet(`64:ff9b::${address}`, 96 + bits, 'ipv6')
}

/** Where only this machine listens, or the network's own devices do: nobody may read that through the server. */
export const inner = new BlockList()
addOlder(inner, '0.0.0.0', 8)
addOlder(inner, '127.0.0.0', 8)
addOlder(inner, '169.254.0.0', 16)
inner.addAddress('::', 'ipv6')
inner.addAddress('::1', 'ipv6')
inner.addSubnet('fe80::', 10, 'ipv6')

/** The pages of a school's own network are for those who are in it. */
const own_network = new BlockList()
addOlder(own_network, '10.0.0.0', 8)
addOlder(own_network, '100.64.0.0', 10)
addOlder(own_network, '172.16.0.0', 12)
addOlder(own_network, '192.168.0.0', 16)
own_network.addSubnet('fc00::', 7, 'ipv6')

const lies = (list: BlockList, address: string) =>
  isIP(address) !== 0 && list.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4')

/** Where the server connects to, for somebody who asked it to. */
interface Goal {
  /** As it was asked for. */
  host: string
  port: number
  /** What the name leads to at this moment. */
  address: string
}

export function isClosed(goal: Goal, for_network: boolean): boolean {
  const { port, address } = goal
  if (lies(inner, address)) return true
  const is_this_machine = lies(thisMachine(), address)
  if (for_network || isOurs(goal, is_this_machine)) return false
  // a firewall may keep strangers from all that listens here, except for pages
  const shows_pages = is_this_machine && (port === 80 || port === 443)
  return lies(own_network, address) || (!shows_pages && lies(thisMachine(true), address))
}

/** What tresk itself shows to everybody may have an address of the network, or a name that leads there. */
function isOurs({ host, port }: Goal, is_this_machine: boolean): boolean {
  const { url, resources_base_url } = runtime.settings
  const shown = [url, resources_base_url].map((text) => text && URL.parse(text))
  return (
    (is_this_machine && port === runtime.appInfos.port) ||
    shown.some(
      (at) => at && at.hostname === host && Number(at.port || (at.protocol === 'http:' ? 80 : 443)) === port,
    )
  )
}

/** Of some machines the mask would take in half of the internet, so these are the widest. */
const widest = { ipv4: 16, ipv6: 48 }

/** With its neighbours, what may stand behind the same firewall. */
function thisMachine(with_neighbours = false): BlockList {
  const own = new BlockList()
  for (const { address, cidr, internal } of Object.values(networkInterfaces()).flatMap((at) => at ?? [])) {
    if (internal) continue
    const kind = isIP(address) === 6 ? 'ipv6' : 'ipv4'
    if (with_neighbours && cidr)
      own.addSubnet(address, Math.max(Number(cidr.split('/')[1]), widest[kind]), kind)
    else own.addAddress(address, kind)
  }
  return own
}

/** Whether an address is one of the school's network, or of what may stand behind the same firewall. */
export const isBehindFirewall = (address: string) =>
  lies(own_network, address) || lies(thisMachine(true), address)

/** Pages that we capture may hold frames of strangers, whose scripts can't change this name. */
const isCaptured = ({ headers = {} }: IncomingMessage) =>
  /headless|facebookexternalhit/i.test(headers['user-agent'] ?? '')

/**
 * Whether a request comes from the school's network, by its own address and every one that it was forwarded for: a
 * forged header can only take that away.
 */
export function comesFromNetwork(request: IncomingMessage): boolean {
  if (isCaptured(request)) return false
  const { headers = {}, socket } = request
  const named = [headers['x-forwarded-for'], headers['x-real-ip']].flatMap((value) => value ?? [])
  const by_standard = (headers.forwarded ?? '').matchAll(/for=([^;,]*)/gi)
  const forwarded = [...named.join().split(','), ...[...by_standard].map(([, from]) => from!)]
  const addresses = forwarded.map(withoutPort).filter(Boolean)
  return [socket?.remoteAddress ?? '', ...addresses].every(isNear)
}

const isNear = (address: string) => lies(inner, address) || lies(own_network, address)

/**
 * Whether a page of another site asks. Any that somebody opens in a school could change what its network keeps from strangers.
 * Our own seem foreign, too, where a server before this one calls it by another name.
 */
export const isForeign = ({ headers: { origin, host } }: IncomingMessage) =>
  origin !== undefined && URL.parse(origin)?.host !== host

/** The address that a request comes from; a server with a certificate, beside this one, tells whom it serves. */
export function addressOf(request: IncomingMessage): string {
  const { headers = {}, socket } = request
  const address = socket?.remoteAddress ?? ''
  // the last one is the proxy's own word, while those before it may be invented
  const told = withoutPort(String(headers['x-forwarded-for'] ?? '').replace(/^.*,/, ''))
  const is_proxy = runtime.settings.protocol === 'http' && isNear(address) && !isCaptured(request)
  return is_proxy && isIP(told) ? told : address
}

/** The same for all devices of a household. Of the newer kind, providers give it 256 networks of billions of addresses. */
export function householdOf(request: IncomingMessage): string {
  const address = addressOf(request)
    .replace(/%.*/, '')
    .replace(/^::ffff:(?=.*\.)/i, '')
  if (isIP(address) !== 6) return address
  const [start = '', end = ''] = new URL(`http://[${address}]`).hostname.slice(1, -1).split('::')
  const [first, last] = [start, end].map((groups) => groups.split(':').filter(Boolean)) as [
    string[],
    string[],
  ]
  const between = Array.from({ length: 8 - first.length - last.length }, () => '0')
  const groups = [...first, ...between, ...last].slice(0, 4).map((group) => group.padStart(4, '0'))
  return groups.join(':').slice(0, -2)
}

/** Proxies also write `"[fd00::1]:80"` and `10.0.0.1:80`. */
const withoutPort = (text: string) =>
  text
    .trim()
    .replace(/^"|"$/g, '')
    .replace(/^\[(.*)\].*$|^([\d.]+):\d+$/, '$1$2')
