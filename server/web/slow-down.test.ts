/*
 * Starts a real Express server behind the limiter and sends requests under several forwarded
 * addresses, answering each with the counter that the library kept for it.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import express from 'express'
import { expect, test } from 'vitest'
import { runtime } from '../runtime.ts'
import { slowEachAddress } from './slow-down.ts'

test('each device of a class counts for itself, also behind a proxy', async () => {
  runtime.settings.protocol = 'http'
  const app = express()
  app.use(slowEachAddress(60), (req, res) => {
    res.json((req as unknown as { slowDown: { used: number } }).slowDown.used)
  })
  const server = app.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const ask = async (address: string) => {
    const answer = await fetch(`http://127.0.0.1:${port}`, { headers: { 'x-forwarded-for': address } })
    return answer.json()
  }
  try {
    const used = []
    // The first address comes again at the end, so its counter alone reaches 2. If both fe80
    // addresses shared a counter, the answers would be 1, 2, 1, 1, 3.
    for (const address of ['fe80::1', 'fe80::2', '192.0.2.1', '192.0.2.2', 'fe80::1'])
      used.push(await ask(address))
    expect(used).toEqual([1, 1, 1, 1, 2])
  } finally {
    server.close()
  }
})
