/*
 * Checks how the server ends or holds back lines that cost it too much: idle polling lines, unread
 * news, overlong addresses, bursts of requests, floods of tiny messages and packed ones. The first
 * two tests pass bare emitters to `lookAfterLines` and move fake time on; the others open real
 * connections on a free port and first switch back to real timers. Tests of unread bytes share
 * `allowed.unread`, which nothing resets, so each sets the limit it counts on.
 */
import { EventEmitter, once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import { connect, type AddressInfo } from 'node:net'
import { constants, deflateRawSync } from 'node:zlib'
import { attach } from 'engine.io'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { allowed, dropExcess, hold } from '../store/transfer/unread.ts'
import { WebSocket } from 'ws'
import { lookAfterLines, socketOf } from './lines.ts'
import { line_options } from './window-lines.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('of thousands of lines on which nobody waits, the oldest end of whoever has most', () => {
  const clients: EventEmitter[] = []
  const engine = Object.assign(new EventEmitter(), { clients, use: () => {} })
  lookAfterLines(engine as never)
  function open(remoteAddress: string, is_waited_on = false) {
    const transport = { name: 'polling', writable: is_waited_on, send: () => {} }
    const request = { headers: {}, socket: { remoteAddress } }
    const line = Object.assign(new EventEmitter(), { transport, request, writeBuffer: [], has_ended: false })
    // `emit` returns whether anybody listened, so `has_ended` turns true only if `lookAfterLines`
    // follows the line's `close`.
    clients.push(Object.assign(line, { close: () => (line.has_ended = line.emit('close')) }))
    engine.emit('connection', line)
    return line
  }
  // The first is the oldest of all but the only one of its address, and the second has a request
  // waiting, so both must stay. The third is the oldest idle line of the address that then opens
  // 10,000 more.
  const lines = [open('203.0.113.1'), open('203.0.113.2', true), open('203.0.113.2')]
  vi.advanceTimersByTime(1000)
  for (let n = 0; n < 10_000; n++) lines.push(open('203.0.113.2'))
  expect(lines.map(({ has_ended }) => has_ended).slice(0, 4)).toEqual([false, false, true, true])
  expect(lines.at(-1)!.has_ended).toBe(false)
})

it('of web sockets that read nothing, the oldest end of a household that has too much', () => {
  allowed.unread = 5_000_000
  const clients: object[] = []
  const engine = Object.assign(new EventEmitter(), { clients, use: () => {} })
  lookAfterLines(engine as never)
  // Four lines hold 1.4 MB each, 5.6 MB where 5 are allowed. Address 1 has three of them, 4.2 MB,
  // against 1.4 of address 2, so its oldest, at index 1, must go; the 4.2 MB that remain fit.
  // Index 0 is older still, but its household has less.
  const sockets = [2, 1, 1, 1, 1].map((address, n) => {
    const socket = { bufferedAmount: n > 2 ? 14e5 : 0, terminate: vi.fn() }
    // what comes next waits behind it
    const writeBuffer = n < 2 ? [{ data: { length: 14e5 } }] : []
    const transport = { name: 'websocket', writable: n === 2, socket }
    const request = { headers: {}, socket: { remoteAddress: `203.0.113.${address}` } }
    const line = Object.assign(new EventEmitter(), { transport, request, writeBuffer, close: () => {} })
    clients.push(line)
    engine.emit('connection', line)
    // Neither `close` nor `terminate` does anything here, so the test itself has to announce that
    // the lines are gone.
    onTestFinished(() => void line.emit('close'))
    return socket
  })
  vi.advanceTimersByTime(1000)
  expect(sockets.map(({ terminate }) => terminate.mock.calls.length)).toEqual([0, 1, 0, 0, 0])
})

it('news that nobody reads fill no memory', async () => {
  vi.useRealTimers()
  allowed.unread = 50_000_000
  const server = createServer()
  const engine = attach(server, { transports: ['polling'] })
  lookAfterLines(engine)
  engine.on('connection', (line) => line.send('x'.repeat(20_000_000)))
  const open = new Set<ServerResponse>()
  let asked = 0
  // Has to come after `attach`, which takes over the listeners that it finds and would keep
  // requests for its own path from them.
  server.on('request', (_request, answer) => {
    asked++
    open.add(answer)
    answer.once('close', () => open.delete(answer))
  })
  await once(server.listen(0), 'listening')
  const { port } = server.address() as AddressInfo
  const address = '/engine.io/?EIO=4&transport=polling'
  const silent = await Promise.all(
    Array.from({ length: 8 }, async () => {
      const greeting = await (await fetch(`http://localhost:${port}${address}`)).text()
      // The greeting starts with a digit for the type of packet, and the JSON follows it.
      const { sid } = JSON.parse(greeting.slice(1))
      const socket = connect(port, 'localhost').on('error', () => {})
      socket.write(`GET ${address}&sid=${sid} HTTP/1.1\r\nHost: x\r\n\r\n`)
      // Nothing reads the answer, so most of its 20 MB stays with the server.
      return socket.pause()
    }),
  )
  // Eight greetings and eight polls make 16 requests; until all have come, the value is `false`
  // and polling goes on. Of answers of 20 MB, two fit into 50 MB and a third would make 60.
  await expect.poll(() => asked === 16 && open.size).toBe(2)
  for (const socket of silent) socket.destroy()
  engine.close()
  server.close()
})

it('nobody opens a line with hundreds of parameters, which it would keep', async () => {
  vi.useRealTimers()
  const server = createServer()
  lookAfterLines(attach(server, {}))
  await once(server.listen(0), 'listening')
  const { port } = server.address() as AddressInfo
  const open = async (more = '') =>
    (await fetch(`http://localhost:${port}/engine.io/?EIO=4&transport=polling${more}`)).status
  expect(await open('&t=1&b64=1')).toBe(200)
  // Each name differs, so that 300 separate parameters arrive.
  expect(await open(Array.from({ length: 300 }, (_, n) => `&a${n}=1`).join(''))).toBe(400)
  server.close()
})

it('few requests begin at a time, so that thousands of a stranger hold up nobody', async () => {
  vi.useRealTimers()
  const server = createServer()
  const engine = attach(server, {})
  lookAfterLines(engine)
  let [begun, most] = [0, 0]
  engine.use((_request: unknown, _response: unknown, next: () => void) => {
    // The count starts again after each turn of the event loop, so `most` is the largest number
    // begun within one turn.
    if (++begun === 1) setImmediate(() => (begun = 0))
    most = Math.max(most, begun)
    // Keeps the thread busy for a millisecond, as costly requests would.
    for (const end = performance.now() + 1; performance.now() < end;);
    next()
  })
  await once(server.listen(0), 'listening')
  const { port } = server.address() as AddressInfo
  const sockets = Array.from({ length: 200 }, () => connect(port, 'localhost'))
  // the first time, they come one by one anyway
  for (let time = 0; time < 2; time++) {
    for (const socket of sockets)
      socket.write('GET /engine.io/?EIO=4&transport=polling HTTP/1.1\r\nHost: x\r\n\r\n')
    await Promise.all(sockets.map((socket) => once(socket, 'data')))
  }
  expect(most).toBeLessThan(50)
  for (const socket of sockets) socket.destroy()
  server.close()
})

/** Has a window send all of it at once, and resolves when its line has gone. */
async function sendAtOnce(
  bytes: Buffer,
  hear: (socket: NonNullable<ReturnType<typeof socketOf>>, window: WebSocket) => void,
) {
  vi.useRealTimers()
  const server = createServer()
  const engine = attach(server, line_options as never)
  engine.on('connection', (line) => {
    const socket = socketOf(line)!
    socket.on('message', () => hear(socket, window))
    socket.on('close', () => server.emit('left'))
  })
  await once(server.listen(0), 'listening')
  const { port } = server.address() as AddressInfo
  const window = new WebSocket(`ws://localhost:${port}/engine.io/?EIO=4&transport=websocket`)
  window.on('error', () => {})
  await once(window, 'open')
  // Listens before the bytes go out, or a line that ends quickly would be missed.
  const left = once(server, 'left')
  // Writing to the stream beneath the web socket sends ready-made frames unchanged and in one
  // piece.
  const { _socket: stream } = window as unknown as { _socket: NodeJS.WritableStream }
  stream.write(bytes)
  await left
  server.close()
}

it('tiny messages of a window take turns with all else, and what is left goes with its line', async () => {
  let heard = 0
  const messages = Buffer.alloc(60_000, Buffer.from([0x81, 0x81, 0, 0, 0, 0, 0x34]))
  // The line ends right after the turn in which the first message is heard. The 60,000 bytes
  // repeat a pattern of seven, over 8,500 times; handled in one go, nearly all would be heard
  // before that.
  await sendAtOnce(messages, (socket) => ++heard === 1 && setImmediate(() => socket.terminate()))
  expect(heard).toBeLessThan(10)
})

it('hears nothing that travels packed, which all others would wait behind', async () => {
  const heard = vi.fn()
  // A sync flush ends with four fixed bytes, which web sockets leave off packed messages.
  const message = deflateRawSync('4', { finishFlush: constants.Z_SYNC_FLUSH }).subarray(0, -4)
  await sendAtOnce(Buffer.from([0xc1, 0x80 | message.length, 0, 0, 0, 0, ...message]), heard)
  expect(heard).not.toHaveBeenCalled()
})

it('what a web socket has said and nobody has taken goes with its line', async () => {
  vi.useRealTimers()
  allowed.unread = 10_000_000
  const server = createServer()
  const engine = attach(server, line_options as never)
  lookAfterLines(engine)
  engine.on('connection', ({ request }) => hold(request, 20_000_000))
  await once(server.listen(0), 'listening')
  const { port } = server.address() as AddressInfo
  const window = new WebSocket(`ws://localhost:${port}/engine.io/?EIO=4&transport=websocket`)
  const left = once(window, 'close')
  // The first message shows that the line is open and its 20 MB are counted, twice what is
  // allowed, before `dropExcess` runs.
  await once(window, 'message')
  dropExcess()
  await left
  server.close()
})
