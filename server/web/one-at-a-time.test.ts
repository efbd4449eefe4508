/*
 * Writes many requests into one socket at once, against plain servers wrapped by oneAtATime. The
 * first test counts what reaches the handler, the second what the parser reads at all.
 */
import { once } from 'node:events'
import { createServer, IncomingMessage } from 'node:http'
import { connect, type AddressInfo, type Socket } from 'node:net'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { oneAtATime } from './one-at-a-time.ts'

test('a connection has one request answered at a time, and never thousands', async () => {
  let asked = 0
  let running = 0
  const server = createServer(async (_request, response) => {
    asked++
    // Counted before the pause, so a second request let in during those 20 ms would make it 2.
    expect(++running).toBe(1)
    await wait(20)
    running--
    response.end(`answer ${asked}`)
  })
  await once(oneAtATime(server).listen(0), 'listening')
  const send = (count: number) => {
    const socket = connect((server.address() as AddressInfo).port, 'localhost')
    // Only the last request asks to close, which ends the stream that text() reads.
    const last = 'GET / HTTP/1.1\r\nHost: x\r\nConnection: close\r\n\r\n'
    socket.write('GET / HTTP/1.1\r\nHost: x\r\n\r\n'.repeat(count - 1) + last)
    return text(socket.on('error', () => {})).catch(() => 'reset')
  }
  expect(await send(2)).toMatch(/answer 1.*answer 2/s)
  expect(await send(1000)).not.toContain('answer')
  // Two from the first call and one from the second: its second request waits for that answer, and
  // the third destroys the socket before either is sent.
  expect(asked).toBe(3)
  server.close()
})

// By default Node.js answers the last two kinds without a request event, so they would slip past
// the count of open answers.
test.each(['Host: x', 'Host: x\r\nExpect: x', 'Accept: x'])(
  'of thousands that come in one packet, hardly any are read (%s)',
  async (header) => {
    // The parser builds one such object for each request it reads, also for those that no handler
    // sees.
    let read = 0
    class Counted extends IncomingMessage {
      constructor(socket: Socket) {
        super(socket)
        read++
      }
    }
    const server = createServer({ IncomingMessage: Counted }, (_request, response) => response.end())
    await once(oneAtATime(server).listen(0), 'listening')
    const socket = connect((server.address() as AddressInfo).port, 'localhost').on('error', () => {})
    socket.write(`GET / HTTP/1.1\r\n${header}\r\n\r\n`.repeat(1000))
    await new Promise((closed) => socket.resume().once('close', closed))
    expect(read).toBeLessThan(10)
    server.close()
  },
)
