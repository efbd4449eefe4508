/*
 * Keeps eight clients from reading their answers of 20 MB and checks that the oldest are dropped,
 * while a client that reads gets everything.
 */
import { once } from 'node:events'
import { connect, type AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import express from 'express'
import { expect, test } from 'vitest'
import { forgetUnread } from './unread.ts'

test('answers that nobody reads fill no memory, and others get theirs', async () => {
  const app = express().use(forgetUnread(50_000_000))
  const open = new Set<express.Response>()
  app.get('/', (_req, res) => {
    open.add(res)
    res.once('close', () => open.delete(res))
    res.send('x'.repeat(20_000_000))
  })
  const server = app.listen(0)
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const ask = () => {
    const socket = connect(port, 'localhost').on('error', () => {})
    socket.write('GET / HTTP/1.1\r\nHost: x\r\nConnection: close\r\n\r\n')
    return socket
  }
  const silent = Array.from({ length: 8 }, () => ask().pause())
  // Two answers take about 40 MB and fit below the limit of 50 MB. A third makes 60 MB, so the one
  // waiting longest is destroyed.
  await expect.poll(() => open.size).toBe(2)
  // The raw socket also delivers the headers, hence more than the body's 20,000,000 characters.
  expect((await text(ask())).length).toBeGreaterThan(20_000_000)
  for (const socket of silent) socket.destroy()
  server.close()
})
