import { constants } from 'node:crypto'
import type { LookupOptions } from 'node:dns'
import { lookup } from 'node:dns/promises'
import http, { type IncomingMessage } from 'node:http'
import https from 'node:https'
import { connect, isIP, Socket, type LookupFunction } from 'node:net'
import type { Readable } from 'node:stream'
import { DEFAULT_CIPHERS } from 'node:tls'
import { createBrotliDecompress, createGunzip } from 'node:zlib'
import { CodedError } from '#common/errors.ts'
import { threads } from '../disk/aside.ts'
import { limited } from '../disk/queues.ts'
import { isClosed } from './network.ts'

const refused = (host: string) =>
  new CodedError('address_refused', `${host} is an address of the server itself, or of its network`)

const asking = limited(threads / 2)

/**
 * The addresses that a name leads to. Node.js asks for so many at once, and some names take ten seconds: a classmate's link would
 * wait for all that somebody has sent. Those that nobody needs any more keep no place.
 */
export const addressesOf = (host: string, options?: LookupOptions, signal?: AbortSignal) =>
  asking(async () => {
    signal?.throwIfAborted()
    return lookup(host, { ...options, all: true })
  })

/** Judges the address that is then connected to: a name could mean another one the next time. */
const lookupFor =
  (port: number, for_network: boolean, signal: AbortSignal): LookupFunction =>
  (host, options, answer) => {
    const judge = async () => {
      const found = await addressesOf(host, options, signal)
      if (found.some(({ address }) => isClosed({ host, port, address }, for_network))) throw refused(host)
      return found
    }
    judge().then(
      (found) => answer(null, options.all ? found : found[0]!.address, found[0]!.family),
      (error) => answer(error, []),
    )
  }

interface Going {
  signal: AbortSignal
  for_network: boolean
}

/** A connection to an address that a page of another site names. */
export function connectOutside(hostname: string, port: number, { signal, for_network }: Going): Socket {
  const host = hostname.replace(/^\[|\]$/g, '')
  if (isIP(host) && isClosed({ host, port, address: host }, for_network))
    return new Socket().destroy(refused(host))
  return connect({ host, port, signal, lookup: lookupFor(port, for_network, signal) })
}

interface Answer {
  /** The address after all redirections. */
  url: URL
  status: number
  headers: IncomingMessage['headers']
  body: Readable
}

/**
 * What browsers refuse, too: keys of ten thousand bits, each of which keeps everybody waiting for a second, and greetings on
 * and on over one line.
 */
const safely = { ciphers: `${DEFAULT_CIPHERS}:!DHE`, secureOptions: constants.SSL_OP_NO_RENEGOTIATION }

const redirections = [301, 302, 303, 307, 308]

/**
 * Asks an address that somebody typed, or a page named, and goes where it is sent on: `for_network` also into the
 * school's own network.
 */
export async function askOutside(address: URL | string, { signal, for_network }: Going): Promise<Answer> {
  let url = new URL(address)
  for (let n = 0; n < 20; n++) {
    const answer = await ask(url, signal, for_network)
    const { statusCode: status = 0, headers } = answer
    if (!redirections.includes(status) || !headers.location)
      return { url, status, headers, body: unpacked(answer) }
    answer.destroy()
    url = new URL(headers.location, url)
  }
  throw new Error('Too many redirections')
}

function ask(url: URL, signal: AbortSignal, for_network: boolean) {
  const host = url.hostname.replace(/^\[|\]$/g, '')
  const port = Number(url.port) || (url.protocol === 'https:' ? 443 : 80)
  if (isIP(host) && isClosed({ host, port, address: host }, for_network)) throw refused(host)
  const headers = {
    accept: '*/*',
    'accept-encoding': 'gzip, br',
    'user-agent': 'Mozilla/5.0 (compatible; TreskBot/1.0)',
  }
  return new Promise<IncomingMessage>((resolve, reject) => {
    const { get } = url.protocol === 'https:' ? https : http
    // a connection that is kept was judged for somebody else
    const lookup = lookupFor(port, for_network, signal)
    get(url, { ...safely, agent: false, headers, signal, lookup }, resolve)
      .on('error', reject)
      // nothing else tells of a server that goes on in another protocol, and whoever waits would keep a place for ever
      .once('close', () => reject(new Error('No answer')))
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
