/*
 * Measures how soon requests begin through `lineUp`: 500 from one sender while the event loop is
 * busy, and one that comes after a crowd of 300 from another address, over real connections.
 */
import { once } from 'node:events'
import { createServer, get } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Request, Response } from 'express'
import { expect, test } from 'vitest'
import { lineUp, noteConnection } from './line-up.ts'

test('the pictures that a class opens while it works begin within a moment', async () => {
  // whatever else the server does makes each of its rounds long
  let is_working = true
  // Each round lasts at least 10 ms, so 500 requests that began one to a round would need 5
  // seconds.
  const work = () => {
    for (const end = performance.now() + 10; performance.now() < end;);
    if (is_working) setImmediate(work)
  }
  work()
  const request = { headers: {}, socket: { remoteAddress: '203.0.113.5' } } as Request
  const began = performance.now()
  await Promise.all(
    Array.from({ length: 500 }, () => new Promise<void>((next) => lineUp(request, {} as Response, next))),
  )
  is_working = false
  expect(performance.now() - began).toBeLessThan(1000)
})

test('nobody waits until hundreds that connected before them have their answers', async () => {
  const begun: string[] = []
  const server = createServer((request, response) =>
    lineUp(request, response, () => {
      // Longer than the slice of 5 ms, so after each answer the next request first lets other
      // connections in.
      for (const end = performance.now() + 6; performance.now() < end;);
      begun.push(request.socket.remoteAddress!)
      response.end()
    }),
  )
  server.on('connection', noteConnection).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  // The server takes `localAddress` for the sender, and without an agent each request has its own
  // connection.
  const ask = (localAddress: string) =>
    new Promise((over) =>
      get({ port, host: '127.0.0.1', localAddress, agent: false }, (answer) =>
        answer.resume().on('end', over),
      ),
    )
  const crowd = Array.from({ length: 300 }, () => ask('127.0.0.2'))
  await ask('127.0.0.1')
  expect(begun.length).toBeLessThan(100)
  await Promise.all(crowd)
  server.close()
})
