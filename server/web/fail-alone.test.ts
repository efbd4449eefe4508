/*
 * Shows with a real server that an error thrown by a listener costs its own connection alone: the
 * bad request is rejected, and the next one is answered by the same process. An error that comes
 * with no connection is thrown on.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it } from 'vitest'
import { failAlone } from './fail-alone.ts'

it('whatever a listener throws ends one connection and not the process', async () => {
  const server = failAlone(createServer())
  server.on('request', ({ url }, response) => {
    if (url === '/bad') throw new Error('not foreseen')
    response.end('fine')
  })
  await once(server.listen(0), 'listening')
  const address = `http://localhost:${(server.address() as AddressInfo).port}`
  await expect(fetch(`${address}/bad`)).rejects.toThrow()
  expect(await (await fetch(address)).text()).toBe('fine')
  // what concerns no connection is for whoever started the server
  expect(() => server.emit('error', new Error('the port is taken'))).toThrow('taken')
  server.close()
})
