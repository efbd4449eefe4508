/*
 * Sends raw HTTP requests through lineUp, keepFewLong, express.raw and readBody, in that order.
 * The handler answers with the length of the parsed text, so an answer proves that a body arrived
 * whole. Unfinished bodies from one sender fill its places for long texts, and later requests show
 * who has to wait.
 */
import { once } from 'node:events'
import { connect, type AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import express from 'express'
import { expect, test } from 'vitest'
import { runtime } from '../runtime.ts'
import { makeTestContent } from '../store/testing/content.ts'
import { keepFewLong, lineUp, readBody } from './line-up.ts'

test('long texts that never end keep nobody elsewhere from sending theirs, nor short ones', async () => {
  const cleanUp = await makeTestContent()
  runtime.settings.protocol = 'http'
  const app = express().use(
    lineUp,
    keepFewLong,
    express.raw({ type: 'application/json', limit: 1e7 }),
    readBody,
  )
  app.post('/', (req, res) => void res.send(`${req.body.length} letters`))
  const server = app.listen(0)
  await once(server, 'listening')
  // The announced length counts the whole body with its two quotes; with one byte missing,
  // express.raw waits for the rest.
  const send = (from: string, letters: number, missing = 0) => {
    const body = JSON.stringify('x'.repeat(letters))
    const socket = connect((server.address() as AddressInfo).port, '127.0.0.1').on('error', () => {})
    const headers = [
      `X-Forwarded-For: ${from}`,
      'Host: x',
      'Connection: close',
      'Content-Type: application/json',
    ]
    socket.write(`POST / HTTP/1.1\r\n${headers.join('\r\n')}\r\nContent-Length: ${body.length}\r\n\r\n`)
    socket.write(body.slice(0, body.length - missing))
    return socket
  }
  const endless = Array.from({ length: 40 }, () => send('203.0.113.5', 3_000_000, 1))
  await wait(500)
  // Not awaited yet: its 200002 bytes are past the 100000 from which keepFewLong makes a text
  // wait, the 2002 below are not.
  const next = text(send('203.0.113.5', 200_000))
  expect(await text(send('203.0.113.5', 2000))).toContain('2000 letters')
  expect(await text(send('198.51.100.7', 200_000))).toContain('200000 letters')
  expect(await Promise.race([next, wait(100, 'waits')])).toBe('waits')
  // Each closed response gives its place back, which lets the waiting text through.
  for (const socket of endless) socket.destroy()
  expect(await next).toContain('200000 letters')
  server.close()
  await cleanUp()
})
