/*
 * Opens connections by the thousand, nearly all of them fakes, and checks who gets a turn, in
 * which order, and who is dropped. `connect` hands a fake to the shared server, `begun` notes it
 * when its turn comes, and `agree` ends its greeting. The lists of open and greeting connections
 * belong to the module and are shared by all servers here, so tests use addresses of their own and
 * destroy what they opened.
 */
import { EventEmitter, once } from 'node:events'
import { createServer, get } from 'node:https'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { setImmediate as nextRound } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { generate } from 'selfsigned'
import { expect, test, vi } from 'vitest'
import { fewConnections } from './few-connections.ts'

/**
 * Has just what `fewConnections` touches. `destroy` emits `close` at once, so a destroyed one
 * leaves the lists before the next line runs.
 */
class Connection extends EventEmitter {
  destroyed = false
  bytesRead = 0
  bytesWritten = 0
  readonly remoteAddress: string
  constructor(remoteAddress: string) {
    super()
    this.remoteAddress = remoteAddress
  }
  destroy() {
    this.destroyed = true
    this.emit('close')
  }
}

const begun: Connection[] = []
/**
 * A server of `node:https`, so that connections have to wait for their turn. Its own listeners are
 * removed because they would need real sockets.
 */
const server = fewConnections(
  createServer()
    .removeAllListeners('connection')
    .removeAllListeners('secureConnection')
    .on('connection', (one: unknown) => begun.push(one as Connection)),
)
function connect(remoteAddress: string) {
  const one = new Connection(remoteAddress)
  server.emit('connection', one as never)
  return one
}

/** On its encryption, once its turn has come. */
async function agree(one: Connection) {
  await vi.waitFor(() => expect(begun).toContain(one))
  server.emit('secureConnection', { _parent: one } as never)
}

test('whoever opens thousands of connections keeps nobody waiting, and loses the oldest of those that are hardly used', async () => {
  const film = connect('203.0.113.1')
  film.bytesRead = 5_000_000
  await agree(film)
  const crowd = Array.from({ length: 5000 }, () => connect('203.0.113.1'))
  const pupil = connect('203.0.113.2')
  const beside_the_crowd = connect('203.0.113.1')
  // reset before its turn comes
  crowd[1]!.emit('error', new Error('ECONNRESET'))
  await vi.waitFor(() => expect(begun).toEqual(expect.arrayContaining([pupil, beside_the_crowd])))
  // Households take turns, and in each the newest goes first. So the one that came last at the
  // crowded address passes the thousands before it.
  expect(Math.max(begun.indexOf(pupil), begun.indexOf(beside_the_crowd))).toBeLessThan(5)

  for (const one of crowd) one.destroy()
  // With the film, the pupil and the one beside the crowd, 15,003 are open, which is beyond the
  // 15,000 allowed. The pupil has moved no bytes either, but comes from another address.
  const next = Array.from({ length: 15_000 }, () => connect('203.0.113.1'))
  expect([film, pupil].some(({ destroyed }) => destroyed)).toBe(false)
  expect(next.slice(0, 900).every(({ destroyed }) => destroyed)).toBe(true)
  expect(next.at(-1)!.destroyed).toBe(false)
  for (const one of next) one.destroy()
})

test('a class that comes back at once waits for nobody who always brings the next one', async () => {
  let is_over = false
  // Brings the next one as soon as one begins, so this household's line doesn't run empty until
  // `is_over`.
  const bring = (one: unknown) =>
    (one as Connection).remoteAddress === '203.0.113.5' && !is_over && connect('203.0.113.5')
  server.on('connection', bring)
  const tablets = Array.from({ length: 30 }, () => connect('203.0.113.4'))
  connect('203.0.113.5')
  await vi.waitFor(() => expect(begun).toEqual(expect.arrayContaining(tablets)))
  is_over = true
  server.off('connection', bring)
  for (const one of begun) one.destroy()
})

test('connections that end before their turn are forgotten, also while others come on and on', async () => {
  const came: WeakRef<Connection>[] = []
  let newest: Connection[] = []
  while (came.length < 50_000) {
    const before = newest
    newest = Array.from({ length: 500 }, () => connect('203.0.113.3'))
    // Ended only after the next 500 have come, so the line holds living ones throughout.
    for (const one of before) one.destroy()
    came.push(...newest.map((one) => new WeakRef(one)))
    await nextRound()
  }
  setFlagsFromString('--expose-gc')
  // The flag comes too late for the running context; a new one has `gc`.
  const collectGarbage = runInNewContext('gc') as () => void
  collectGarbage()
  // Up to 15,000 may still stand in line, and `begun` holds on to those that had their turn.
  expect(came.filter((one) => one.deref()).length).toBeLessThan(20_000)
  for (const one of newest) one.destroy()
})

test('thousands of silent connections can never greet all at once, and nobody else loses theirs', async () => {
  const [slow, open] = [connect('203.0.113.6'), connect('203.0.113.7')]
  await agree(open)
  const silent = Array.from({ length: 6000 }, () => connect('203.0.113.7'))
  await vi.waitFor(
    () => expect(silent.every((one) => one.destroyed || begun.includes(one))).toBe(true),
    10_000,
  )
  // None of them agrees on its encryption, so beyond 1500 that greet, room is made among them.
  // `open` has agreed and is no longer in that list; `slow` still is, but comes from elsewhere.
  expect(silent.filter(({ destroyed }) => !destroyed).length).toBeLessThan(2000)
  expect([slow, open].some(({ destroyed }) => destroyed)).toBe(false)
  for (const one of silent) one.destroy()
})

test('a film goes on however many are silent at the same address', async () => {
  const { private: key, cert } = await generate()
  const real = fewConnections(createServer({ key, cert }))
  await once(real.listen(0, '127.0.0.1'), 'listening')
  const { port } = real.address() as AddressInfo
  const film = get({ host: '127.0.0.1', port, rejectUnauthorized: false })
  const [, answer] = await once(real, 'request')
  // These go to the other server, but count together with the film, whose address they share. The
  // real encryption must have taken the film off the greeting list, or it could be dropped before
  // its answer ends.
  const silent = Array.from({ length: 3000 }, () => connect('127.0.0.1'))
  await vi.waitFor(
    () => expect(silent.every((one) => one.destroyed || begun.includes(one))).toBe(true),
    10_000,
  )
  answer.end('whole')
  const [received] = await once(film, 'response')
  expect(await text(received)).toBe('whole')
  for (const one of silent) one.destroy()
  real.close()
})
