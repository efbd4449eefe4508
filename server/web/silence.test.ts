/*
 * Runs an upload that stops halfway and two complete requests against a limit of 100 ms without
 * data. The handler answers later than that, so only the missing rest of a body may end a
 * connection.
 */
import { once } from 'node:events'
import { request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import express from 'express'
import { expect, test } from 'vitest'
import { endSilentUploads } from './silence.ts'

test('an upload that falls silent ends; whoever has sent everything may wait for the answer', async () => {
  const app = express()
  let aborted = 0
  app.use(endSilentUploads(100), async (req, res) => {
    // Complete requests close as well; only those cut off count.
    req.once('close', () => req.complete || aborted++)
    if (req.method === 'POST') await once(req.resume(), 'end')
    // Three times the limit, so a timer still running after the body's end would break the answer.
    await wait(300)
    res.end('done')
  })
  const server = app.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const send = (method: string, length: number) =>
    request({ port, host: '127.0.0.1', method, headers: { 'content-length': length } })
  try {
    const half = send('POST', 10)
    half.write('half')
    await expect(once(half, 'response')).rejects.toThrow('socket hang up')
    // The client may notice the hang-up before the server's request has closed, hence the polling.
    await expect.poll(() => aborted).toBe(1)

    for (const whole of [send('POST', 4), send('GET', 0)]) {
      whole.end(whole.method === 'POST' ? 'full' : undefined)
      const [answer] = await once(whole, 'response')
      expect(String(await answer.toArray())).toBe('done')
    }
  } finally {
    server.closeAllConnections()
    server.close()
  }
})
