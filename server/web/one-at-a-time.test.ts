import { once } from 'node:events'
import { createServer } from 'node:http'
import { connect, type AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { oneAtATime } from './one-at-a-time.ts'

test('a connection has one request answered at a time, and never thousands', async () => {
  let asked = 0
  let running = 0
  const server = createServer(async (_request, response) => {
    asked++
    expect(++running).toBe(1)
    await wait(20)
    running--
    response.end(`answer ${asked}`)
  })
  await once(oneAtATime(server).listen(0), 'listening')
  const send = (count: number) => {
    const socket = connect((server.address() as AddressInfo).port, 'localhost')
    const last = 'GET / HTTP/1.1\r\nHost: x\r\nConnection: close\r\n\r\n'
    socket.write('GET / HTTP/1.1\r\nHost: x\r\n\r\n'.repeat(count - 1) + last)
    return text(socket.on('error', () => {})).catch(() => 'reset')
  }
  expect(await send(2)).toMatch(/answer 1.*answer 2/s)
  expect(await send(1000)).not.toContain('answer')
  expect(asked).toBe(3)
  server.close()
})
