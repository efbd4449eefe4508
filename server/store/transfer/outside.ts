import { lookup, type LookupAddress } from 'node:dns'
import http, { type IncomingMessage } from 'node:http'
import https from 'node:https'
import { BlockList, connect, isIP, Socket, type LookupFunction } from 'node:net'
import type { Readable } from 'node:stream'
import { createBrotliDecompress, createGunzip } from 'node:zlib'
import { CodedError } from '#common/errors.ts'

/**
 * Where only this machine listens, or the network's own devices do: nobody may read that through the server. The
 * addresses of a school's network stay open, since its pages are for everybody in it.
 */
export const inner = new BlockList()
inner.addSubnet('0.0.0.0', 8)
inner.addSubnet('127.0.0.0', 8)
inner.addSubnet('169.254.0.0', 16)
inner.addAddress('::', 'ipv6')
inner.addAddress('::1', 'ipv6')
inner.addSubnet('fe80::', 10, 'ipv6')

const isInner = (address: string) => inner.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4')
const refused = (host: string) =>
  new CodedError('address_refused', `${host} is an address of the server itself`)

/** Judges the address that is then connected to: a name could mean another one the next time. */
const lookupOutside: LookupFunction = (host, options, answer) =>
  lookup(host, options, (error, found: string | LookupAddress[], family) => {
    const addresses = Array.isArray(found) ? found.map(({ address }) => address) : [found]
    if (!error && addresses.some(isInner)) error = refused(host)
    answer(error, found, family)
  })

/** A connection to an address that a page of another site names. */
export function connectOutside(hostname: string, port: number): Socket {
  const host = hostname.replace(/^\[|\]$/g, '')
  if (isIP(host) && isInner(host)) return new Socket().destroy(refused(host))
  return connect({ host, port, lookup: lookupOutside })
}

interface Answer {
  /** The address after all redirections. */
  url: URL
  status: number
  headers: IncomingMessage['headers']
  body: Readable
}

const redirections = [301, 302, 303, 307, 308]

/** Asks an address that somebody typed, or a page named, and goes where it is sent on. */
export async function askOutside(address: URL | string, signal: AbortSignal): Promise<Answer> {
  let url = new URL(address)
  for (let n = 0; n < 20; n++) {
    const answer = await ask(url, signal)
    const { statusCode: status = 0, headers } = answer
    if (!redirections.includes(status) || !headers.location)
      return { url, status, headers, body: unpacked(answer) }
    answer.destroy()
    url = new URL(headers.location, url)
  }
  throw new Error('Too many redirections')
}

function ask(url: URL, signal: AbortSignal) {
  const host = url.hostname.replace(/^\[|\]$/g, '')
  if (isIP(host) && isInner(host)) throw refused(host)
  const headers = {
    accept: '*/*',
    'accept-encoding': 'gzip, br',
    'user-agent': 'Mozilla/5.0 (compatible; TreskBot/1.0)',
  }
  return new Promise<IncomingMessage>((resolve, reject) => {
    const { get } = url.protocol === 'https:' ? https : http
    get(url, { headers, signal, lookup: lookupOutside }, resolve).on('error', reject)
  })
}

function unpacked(answer: IncomingMessage): Readable {
  const unpack = { gzip: createGunzip, br: createBrotliDecompress }[
    String(answer.headers['content-encoding'])
  ]
  if (!unpack) return answer
  const body = unpack()
  // It may break off when nobody reads it any more, which would end the process.
  body.on('error', () => {})
  answer.on('error', (error) => body.destroy(error))
  return answer.pipe(body).on('close', () => answer.destroy())
}
