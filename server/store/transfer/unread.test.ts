/*
 * Checks that answers nobody reads are dropped before they fill the memory, while those who read
 * on, or have only paused, get theirs whole. Apart from the first test, real servers answer bare
 * sockets, many of which ask and then stay paused. forgetUnread enters each answer in the shared
 * set, and the timer below has dropExcess look through it. `allowed.unread` is shared too and
 * never put back, so a test that depends on the limit sets its own.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:https'
import { connect, type AddressInfo, type Socket } from 'node:net'
import { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { setImmediate as nextRound } from 'node:timers/promises'
import { connect as connectSafely } from 'node:tls'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import compression from 'compression'
import express from 'express'
import { generate } from 'selfsigned'
import { afterAll, expect, test, vi } from 'vitest'
import { runtime } from '../../runtime.ts'
import { allowed, dropExcess, forgetUnread, unread } from './unread.ts'

const looking = setInterval(dropExcess, 20)
afterAll(() => clearInterval(looking))

test('nobody is sent away while a whole school waits for one long text, which is in memory once', () => {
  // The 500 windows count for 2,000,000,000 bytes, twice what is allowed. Only the second
  // condition of dropExcess holds them: the program itself must take more than twice the limit,
  // too.
  allowed.unread = 1_000_000_000
  let sent_away = 0
  const windows = Array.from({ length: 500 }, () => ({
    household: '80.1.2.3',
    length: () => 4_000_000,
    drop: () => sent_away++,
  }))
  for (const one of windows) unread.add(one)
  dropExcess()
  expect(sent_away).toBe(0)
  // The set outlives the test, and these would count in all that follow.
  for (const one of windows) unread.delete(one)
})

test('one text that all wait for fills no memory either, where each line encrypts its own', async () => {
  const { private: key, cert } = await generate(undefined, { keyType: 'ec' })
  const text = Buffer.alloc(10_000_000)
  // Twice this is the present size of the program plus 150 MB, so nothing is dropped before it has
  // grown by that much. Fifty lines that each encrypt 10 MB can take 500.
  allowed.unread = process.memoryUsage.rss() / 2 + 75_000_000
  const app = express().use(forgetUnread)
  const ended = vi.fn()
  app.get('/', (_req, res) => void res.once('close', ended).send(text))
  const server = createServer({ key, cert }, app).listen(0)
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const silent = Array.from({ length: 50 }, () => {
    const socket = connectSafely({ port, rejectUnauthorized: false }).on('error', () => {})
    socket.write('GET / HTTP/1.1\r\nHost: x\r\n\r\n')
    return socket.pause()
  })
  await expect.poll(() => ended.mock.calls.length).toBeGreaterThan(0)
  for (const socket of silent) socket.destroy()
  server.close()
})

test.each(['identity', 'gzip'])('answers that nobody reads fill no memory (%s)', async (packing) => {
  allowed.unread = 50_000_000
  const app = express().use(compression(), forgetUnread)
  // In hex this is 20,000,000 characters, and being random it cannot be packed into much less than
  // half, so even gzip leaves a lot to send.
  const long = randomBytes(10_000_000).toString('hex')
  const open = new Set<express.Response>()
  app.get('/', (_req, res) => {
    open.add(res)
    res.once('close', () => open.delete(res))
    res.type('text').send(long)
  })
  const server = app.listen(0)
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const ask = () => {
    const socket = connect(port, 'localhost').on('error', () => {})
    const headers = ['Host: x', 'Connection: close', `Accept-Encoding: ${packing}`]
    socket.write(`GET / HTTP/1.1\r\n${headers.join('\r\n')}\r\n\r\n`)
    return socket
  }
  const silent = Array.from({ length: 8 }, () => ask().pause())
  // Each answer counts for 20,000,000 bytes: two fit into the 50,000,000 allowed, three do not, so
  // six of the eight must go.
  await expect.poll(() => open.size).toBe(2)
  expect((await buffer(ask())).length).toBeGreaterThan(10_000_000)
  for (const socket of silent) socket.destroy()
  server.close()
})

test('nor do films, and whoever goes on reading one gets it whole', async () => {
  allowed.unread = 20_000_000
  const app = express().use(forgetUnread)
  const open = new Set<express.Response>()
  app.get('/', (_req, res) => {
    open.add(res)
    res.once('close', () => open.delete(res))
    const film = Array.from({ length: 400 }, () => Buffer.alloc(262_144))
    Readable.from(film, { objectMode: false, highWaterMark: 262_144 }).pipe(res)
  })
  const server = app.listen(0)
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const ask = () => {
    const socket = connect(port, 'localhost').on('error', () => {})
    socket.write('GET / HTTP/1.1\r\nHost: x\r\nConnection: close\r\n\r\n')
    return socket
  }
  const film = ask()
  const silent: Socket[] = []
  let length = 0
  let pieces = 0
  for await (const piece of film) {
    length += piece.length
    // The reader came first and the silent ones keep joining after it. It is spared because each
    // drain moves its answer to the end of the set.
    if (++pieces % 10 === 0 && silent.length < 120) silent.push(ask().pause())
    await nextRound()
  }
  expect(length).toBeGreaterThan(400 * 262_144)
  // With one piece of 262,144 bytes waiting for each, 80 answers would already exceed the
  // 20,000,000 allowed.
  await expect.poll(() => open.size).toBeLessThan(80)
  for (const socket of silent) socket.destroy()
  server.close()
})

test('who has paused a film gets the rest, whatever others leave unread', async () => {
  runtime.settings.protocol = 'http'
  allowed.unread = 20_000_000
  const app = express().use(forgetUnread)
  const film = Array.from({ length: 80 }, () => Buffer.alloc(262_144))
  let asked = 0
  app.get('/', (_req, res) => {
    asked++
    Readable.from(film, { objectMode: false, highWaterMark: 262_144 }).pipe(res)
  })
  const server = app.listen(0)
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const ask = (address: string) => {
    const socket = connect(port, 'localhost').on('error', () => {})
    // All sockets come from this machine, so only the forwarded address can tell the households
    // apart.
    const headers = ['Host: x', 'Connection: close', `X-Forwarded-For: ${address}`]
    socket.write(`GET / HTTP/1.1\r\n${headers.join('\r\n')}\r\n\r\n`)
    return socket.pause()
  }
  const paused = ask('80.1.2.3')
  // Its answer must be the first in the set: it has then waited longest, and is spared only
  // because the other household leaves more.
  await expect.poll(() => asked).toBe(1)
  const silent = Array.from({ length: 120 }, () => ask('80.1.2.4'))
  await expect.poll(() => asked).toBe(121)
  expect((await buffer(paused)).length).toBeGreaterThan(80 * 262_144)
  for (const socket of silent) socket.destroy()
  server.close()
})

test('an answer whose receiver has left before it was ready is forgotten', async () => {
  setFlagsFromString('--expose-gc')
  // The flag applies only to contexts made after it was set, so the function is fetched from a new
  // one.
  const collectGarbage = runInNewContext('gc') as () => void
  const app = express().use(forgetUnread)
  let answer: WeakRef<express.Response> | undefined
  app.get('/', (_req, res) => {
    // forgetUnread listened for the closing first and has already let go of the answer; sending
    // now must not enter it again.
    res.once('close', () => {
      res.send('too late')
      answer = new WeakRef(res)
    })
    asked.destroy()
  })
  const server = app.listen(0)
  await once(server, 'listening')
  const asked = connect((server.address() as AddressInfo).port, 'localhost')
  asked.write('GET / HTTP/1.1\r\nHost: x\r\n\r\n')
  // The collector may need several tries, and a WeakRef keeps its target until the current job is
  // over. Were the answer still held anywhere, this would time out.
  await expect.poll(() => (collectGarbage(), answer && !answer.deref())).toBe(true)
  server.close()
})
