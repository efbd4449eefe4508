import { once } from 'node:events'
import http from 'node:http'
import { createServer, type AddressInfo } from 'node:net'
import { afterEach, expect, test, vi } from 'vitest'
import { inner } from '../store/transfer/network.ts'
import { outsideProxy } from './outside-proxy.ts'

afterEach(() => vi.restoreAllMocks())

/** An error that nobody hears would end the server, and fails this file. */
test('neither a refused address nor an impossible answer does any harm', async () => {
  const { hostname: host, port } = new URL(await outsideProxy())
  const site = createServer((socket) =>
    socket.once('data', () => socket.end('HTTP/1.1 000 Odd\r\nContent-Length: 0\r\n\r\n')),
  ).listen(0, '127.0.0.1')
  await once(site, 'listening')
  const path = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
  const ask = () => once(http.get({ host, port, path }), 'response')
  try {
    await expect(ask()).rejects.toThrow('socket hang up')
    vi.spyOn(inner, 'check').mockReturnValue(false)
    await expect(ask()).rejects.toThrow('socket hang up')
  } finally {
    site.close()
  }
})
