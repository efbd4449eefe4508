import { once } from 'node:events'
import http from 'node:http'
import { createServer, type AddressInfo } from 'node:net'
import { afterEach, expect, test, vi } from 'vitest'
import { workFor } from '../store/disk/queues.ts'
import { inner } from '../store/transfer/network.ts'
import { outsideProxy } from './outside-proxy.ts'

/** Ends the search for each name that nobody answers for. */
const silent = vi.hoisted(() => [] as (() => void)[])
vi.mock('node:dns/promises', async (load) => {
  const lookup = async (host: string) =>
    host === 'site.example'
      ? [{ address: '127.0.0.1', family: 4 }]
      : new Promise((_, reject) => silent.push(() => reject(new Error('ENOTFOUND'))))
  return { ...(await load<object>()), lookup }
})

afterEach(() => vi.restoreAllMocks())

/** An error that nobody hears would end the server, and fails this file. */
test('neither a refused address nor an impossible answer does any harm', async () => {
  const { hostname: host, port } = new URL(
    await outsideProxy({ for_network: false, signal: new AbortController().signal }),
  )
  // The status 000 makes `writeHead` throw in the proxy, which then destroys its response.
  const site = createServer((socket) =>
    socket.once('data', () => socket.end('HTTP/1.1 000 Odd\r\nContent-Length: 0\r\n\r\n')),
  ).listen(0, '127.0.0.1')
  await once(site, 'listening')
  const path = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
  const ask = () => once(http.get({ host, port, path }), 'response')
  try {
    await expect(ask()).rejects.toThrow('socket hang up')
    // The first ask was refused for its loopback address; the second gets through and meets the
    // odd status.
    vi.spyOn(inner, 'check').mockReturnValue(false)
    await expect(ask()).rejects.toThrow('socket hang up')
  } finally {
    site.close()
  }
})

test('a page with many dead names keeps no other waiting, and leaves none behind', async () => {
  vi.spyOn(inner, 'check').mockReturnValue(false)
  const site = http.createServer((_, answer) => answer.end()).listen(0, '127.0.0.1')
  await once(site, 'listening')
  const open = (person: string, { signal }: AbortController) =>
    workFor(['school', person], () => outsideProxy({ for_network: false, signal }))
  const [hers, his] = [new AbortController(), new AbortController()]
  const [busy, other] = [new URL(await open('ada', hers)), new URL(await open('ben', his))]
  // Aborting breaks these off with an error, so the catch lets `Promise.all` settle.
  const ended = Array.from({ length: 30 }, (_, n) => {
    const request = http.request({
      ...{ host: busy.hostname, port: busy.port },
      ...{ method: 'CONNECT', path: `dead-${n}.example:443` },
    })
    return once(request.end(), 'connect').catch(() => {})
  })
  // Ben may ask only once a lookup of Ada's hangs, or the test would prove nothing.
  await vi.waitFor(() => expect(silent).not.toHaveLength(0))
  const path = `http://site.example:${(site.address() as AddressInfo).port}/`
  const [answer] = await once(http.get({ host: other.hostname, port: other.port, path }), 'response')
  expect(answer.statusCode).toBe(200)

  hers.abort()
  await Promise.all(ended)
  const asked = silent.length
  // Each failure frees a place. A request still in line would now look up its name and lengthen
  // `silent`.
  for (const end of silent) end()
  await new Promise(setImmediate)
  expect(silent).toHaveLength(asked)
  his.abort()
  site.close()
})
