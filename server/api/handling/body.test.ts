/*
 * Sends requests over real sockets to a small server whose routes differ in who may use them and
 * how much they take, mostly with a part of the body held back. The tests share the members, the
 * count of requests inside the busy folder and the promise that holds them there. Their order
 * matters: the busy folder is released in the last test but one, and those that need it held come
 * before.
 */
import { once } from 'node:events'
import { readdirSync } from 'node:fs'
import { request } from 'node:http'
import { connect, type AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import express from 'express'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { Refusal } from '../../rights/refusal.ts'
import { createAndStoreToken, init } from '../../rights/tokens.ts'
import { runtime } from '../../runtime.ts'
import { isAside } from '../../store/disk/aside.ts'
import { makeTestContent } from '../../store/testing/content.ts'
import { lineUp } from '../../rights/line-up.ts'
import { allowed, dropExcess, forgetUnread } from '../../store/transfer/unread.ts'
import { handleForm } from '../../store/transfer/upload-form.ts'
import { endSilentUploads } from '../../web/silence.ts'
import { demandShort, long } from './body.ts'
import { open, post, serve, type Check, type Handler } from './router.ts'

/**
 * Changes while a test runs: Ben is added and taken out again in the middle of his request.
 */
const members = new Set(['Ada'])
const member: Check = async ({ request }) => {
  if (!members.has(String(request.headers.name))) throw new Refusal(403, 'not_allowed')
}
/**
 * The number in the answer proves that the text arrived whole.
 */
const measure: Handler = ({ body, response }) => response.send(`${String(body.words).length} letters`)
/** The folder that something else keeps for a while. */
const busy = Promise.withResolvers<void>()
/**
 * Counts everybody who got as far as the handler and is never lowered, so a later test compares it
 * with what it was before.
 */
let waiting_there = 0
const keep: Handler = async (call) => {
  if (call.place.path_to_folder === 'spaces/busy') {
    waiting_there++
    await busy.promise
  }
  return measure(call)
}
/** Waits for another server. */
const fetchLink: Handler = (call) => {
  demandShort(call)
  return measure(call)
}
/**
 * Takes the raw request, since a form is no JSON and is stored while it arrives.
 */
const receiveForm: Handler = async ({ request, response }) => {
  await handleForm({ req: request, destination_full_folder_path: runtime.pathToUserContent })
  response.end()
}

const app = express().use(
  endSilentUploads(60_000),
  lineUp,
  forgetUnread,
  serve([
    post('_form', open('anybody'), receiveForm),
    post('_say', open('anybody'), measure),
    post('_write', [member], measure, long),
    post('_link', open('anybody'), fetchLink, long),
    post('FOLDER/_keep', open('anybody'), keep, long),
  ]),
)
const server = app.listen(0)
let cleanUp: () => Promise<void>
beforeAll(async () => {
  cleanUp = await makeTestContent()
  await init()
  runtime.settings.protocol = 'http'
})
afterAll(async () => {
  // Tests may leave connections open, and close alone would wait for them.
  server.closeAllConnections()
  server.close()
  await cleanUp()
})

/**
 * Writes the request by hand, because the stated length has to cover the letters still missing.
 * The JSON around the words adds 12 bytes, so 10 letters make 22. 'Connection: close' lets text()
 * end with the answer, and the empty error listener keeps a reset connection from ending the test
 * run.
 */
function send(address: string, { from = '203.0.113.5', name = '', login = '', letters = 10, missing = 0 }) {
  const body = JSON.stringify({ words: 'x'.repeat(letters) })
  const socket = connect((server.address() as AddressInfo).port, '127.0.0.1').on('error', () => {})
  const headers = [
    ...[
      `X-Forwarded-For: ${from}`,
      'Host: x',
      `Name: ${name}`,
      `Authorization: ${login}`,
      'Connection: close',
    ],
    ...['Content-Type: application/json', `Content-Length: ${body.length}`],
  ]
  socket.write(`POST /${address} HTTP/1.1\r\n${headers.join('\r\n')}\r\n\r\n`)
  socket.write(body.slice(0, body.length - missing))
  return Object.assign(socket, { sendRest: () => socket.write(body.slice(body.length - missing)) })
}

test('who may do nothing is told so before they have sent everything', async () => {
  const refused = send('_write', { name: 'Eve', letters: 3_000_000, missing: 2_000_000 })
  // A third of the body has been sent, so an answer now can only come from the check made before
  // the rest is read.
  const [answer] = await once(refused, 'data')
  expect(String(answer)).toContain('not_allowed')
  // the connection waits for those who listen only afterwards
  refused.sendRest()
  await wait(100)
  expect(refused.readyState).toBe('open')
  refused.destroy()
  expect(await text(send('_write', { name: 'Ada', letters: 3_000_000 }))).toContain('3000000 letters')
})

test('whose right ends while they send is refused', async () => {
  members.add('Ben')
  const late = send('_write', { name: 'Ben', letters: 200_000, missing: 1 })
  // Time for the first check to pass while one byte is missing. Ben is taken out before that byte
  // is sent, so only a second check can refuse him.
  await wait(300)
  members.delete('Ben')
  late.sendRest()
  expect(await text(late)).toContain('not_allowed')
})

test('only where people write, long texts are taken', async () => {
  expect(await text(send('_say', { letters: 99_000 }))).toContain('99000 letters')
  // 101012 bytes exceed the 100000 that a short route takes, while the 99012 before stay below.
  // The stated length is enough to refuse it.
  const [answer] = await once(send('_say', { letters: 101_000 }), 'data')
  expect(String(answer)).toContain('record_too_long')
})

test('long texts that never end keep nobody from sending theirs', async () => {
  const name = 'Ada'
  // Each lacks one byte and so waits on the disk. If they held places in memory while arriving,
  // the next text would never get its turn.
  const endless = Array.from({ length: 40 }, () => send('_write', { name, letters: 200_000, missing: 1 }))
  await wait(500)
  expect(await text(send('_write', { name, letters: 200_000 }))).toContain('200000 letters')
  for (const socket of endless) socket.destroy()
  // A broken connection ends the writing with an error, and what was stored aside has to be
  // discarded then too.
  const left = () => readdirSync(runtime.pathToUserContent).filter(isAside)
  await expect.poll(left, { timeout: 10_000 }).toEqual([])
})

test('what is half sent fills no memory, be it words or the fields of a film, and films and long texts go on', async () => {
  // Shared by the whole process, therefore set to a high value again at the end of the test.
  allowed.unread = 2_000_000
  // With a file name the part counts as a film, without one as a plain field. No closing boundary
  // follows, so the part stays unfinished.
  const part = (more = '') => `--x\r\nContent-Disposition: form-data; name="a"${more}\r\n\r\n`
  const file = part('; filename="a.mp4"')
  function beginForm(start: string) {
    const socket = connect((server.address() as AddressInfo).port, '127.0.0.1').on('error', () => {})
    const headers = ['Content-Type: multipart/form-data; boundary=x', 'Content-Length: 9000000']
    socket.write(`POST /_form HTTP/1.1\r\n${['Host: x', ...headers].join('\r\n')}\r\n\r\n${start}`)
    return socket
  }
  // More than the whole allowance, yet it has to survive: a film goes to the disk and isn't held
  // as unread.
  const film = beginForm(file + 'x'.repeat(5_000_000))
  // 50012 of its bytes are sent. A long text isn't counted as unread either, so it must outlast
  // the dropping below.
  const map = send('_write', { from: '127.0.0.1', name: 'Ada', letters: 3_000_000, missing: 2_950_000 })
  const long = 'x'.repeat(200_000)
  // Three ways to be half sent: words that lack a byte, a field without an end, and such a field
  // after a finished file.
  const beginnings = [
    () => send('_say', { from: '127.0.0.1', letters: 90_000, missing: 1 }),
    () => beginForm(part() + long),
    () => beginForm(`${file}a\r\n${part()}${long}`),
  ]
  for (const begin of beginnings) {
    const halves = Array.from({ length: 50 }, begin)
    // Drops what is too much before each count, so the test depends on no timer. Of 50 bodies with
    // 90011 bytes each, 22 fit into 2000000.
    const left = () => (dropExcess(), halves.filter(({ closed }) => !closed).length)
    await expect.poll(left).toBeLessThan(25)
    expect(await text(send('_say', { letters: 90_000 }))).toContain('90000 letters')
    for (const socket of halves) socket.destroy()
  }
  // Checked after all three rounds, since each of them could have dropped the film instead of the
  // halves.
  expect(film.closed).toBe(false)
  film.destroy()
  map.sendRest()
  expect(await text(map)).toContain('3000000 letters')
  allowed.unread = 500_000_000
})

test('requests full of empty things are read a few at a time, and keep no others waiting', async () => {
  const { port } = server.address() as AddressInfo
  // About 90 kB, which is short by its length; only the number of its values makes it count as
  // long.
  const body = JSON.stringify({ words: 'x', things: Array.from({ length: 30_000 }, () => ({})) })
  const ask = (address: string) =>
    fetch(`http://127.0.0.1:${port}/${address}`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', 'X-Forwarded-For': '203.0.113.7' },
      body,
    })
  // where people write nothing, or would keep the place of somebody's long text, they are not taken
  for (const address of ['_say', '_link']) expect((await ask(address)).status).toBe(413)
  // they are answered once the folder is free
  void Promise.allSettled(Array.from({ length: 30 }, () => ask('spaces/busy/_keep')))
  // At least one has to be inside before the others are tried, or nothing would be in their way
  // yet.
  await expect.poll(() => waiting_there).toBeGreaterThan(0)
  expect(await text(send('_say', { from: '203.0.113.7' }))).toContain('10 letters')
  expect(await text(send('_write', { from: '203.0.113.8', name: 'Ada', letters: 200_000 }))).toContain(
    '200000',
  )
  // Of the 30 sent, the rest wait on the disk and not as parsed objects.
  expect(waiting_there).toBeLessThan(15)
})

test('who sends requests without end has few that wait, and others at their address go on', async () => {
  const before = waiting_there
  const from = '203.0.113.99'
  const loginOf = (token_path: string) =>
    JSON.stringify({ token: createAndStoreToken({ path_to_folder: token_path }), token_path })
  // Two accounts at one address: Bea sends without end, and Ada must not suffer for it.
  const [bea, ada] = ['authors/bea', 'authors/ada'].map(loginOf)
  // a refused one closes once its answer is read
  const ask = () => send('spaces/busy/_keep', { from, login: bea }).resume()
  let refused = 0
  for (let sent = 100; sent <= 6000; sent += 100) {
    const asked = Array.from({ length: 100 }, ask)
    const closed = () => asked.filter((socket) => socket.closed).length
    // Waits until each request of the round has either reached the handler or been refused and
    // closed: after the third round the two together make 300.
    await expect.poll(() => waiting_there - before + refused + closed(), { interval: 5 }).toBe(sent)
    // Has to come before the sockets are destroyed, or those would count as refused too.
    refused += closed()
    // what they asked for goes on
    for (const socket of asked) socket.destroy()
  }
  // Of 6000 requests more than 500 were refused, although their senders had hung up on those that
  // still waited.
  expect(waiting_there - before).toBeLessThan(5500)
  // nor does it count what hasn't even arrived
  const halves = Array.from({ length: 100 }, () => send('_say', { from, missing: 1 }))
  // A refusal would close them, so all of them being open shows that none was refused.
  await expect.poll(() => halves.every(({ readyState }) => readyState === 'open')).toBe(true)
  for (const login of [ada, '']) expect(await text(send('_say', { from, login }))).toContain('10 letters')
  for (const socket of halves) socket.destroy()
}, 20_000)

test('long texts from many addresses that wait for one folder keep nobody from sending theirs to another', async () => {
  const waiting = Array.from({ length: 20 }, (_, n) =>
    text(send('spaces/busy/_keep', { from: `203.0.113.${n}`, letters: 200_000 })),
  )
  // Time for all 20 to arrive and line up. Turns are taken by path, so they must not fill the
  // places that the other folder needs.
  await wait(500)
  expect(await text(send('spaces/other/_keep', { letters: 200_000 }))).toContain('200000 letters')
  // Also lets go of what earlier tests left waiting; from here on the busy folder holds nobody.
  busy.resolve()
  for (const answer of await Promise.all(waiting)) expect(answer).toContain('200000 letters')
})

test('short words are short also where a proxy sends them without their length', async () => {
  const { port } = server.address() as AddressInfo
  async function sendPieces(letters: number) {
    // Writing before the end makes Node send chunks without a Content-Length. The length is then
    // known only from the file on the disk: 22 bytes pass demandShort, 200012 don't.
    const asked = request({
      port,
      method: 'POST',
      path: '/_link',
      headers: { 'Content-Type': 'application/json' },
    })
    asked.write('{"words":"')
    asked.end(`${'x'.repeat(letters)}"}`)
    const [answer] = await once(asked, 'response')
    return text(answer)
  }
  expect(await sendPieces(10)).toBe('10 letters')
  expect(await sendPieces(200_000)).toContain('record_too_long')
})
