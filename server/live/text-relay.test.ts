import { once } from 'node:events'
import { cp, mkdir, readdir, rm, utimes, writeFile } from 'node:fs/promises'
import { createServer, type Server } from 'node:http'
import { createConnection, type AddressInfo } from 'node:net'
import path from 'node:path'
import type { Duplex } from 'node:stream'
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises'
import quillDelta from 'quill-delta'
import { Connection } from 'sharedb/lib/client/index.js'
import type { Doc } from 'sharedb/lib/sharedb.js'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { WebSocket } from 'ws'
import { CodedError } from '#common/errors.ts'
import type { ContentPath } from '#common/records.ts'
import { closings, longest_body, shared_texts, sharedTextId, store_now } from '#common/shared-texts.ts'
import { notices } from '../notices.ts'
import type { Credentials } from '../rights/credentials.ts'
import * as tokens from '../rights/tokens.ts'
import { runtime } from '../runtime.ts'
import { updateFile } from '../store/file.ts'
import { cache } from '../store/records/memory.ts'
import { makeTestContent } from '../store/testing/content.ts'
import { allowed, dropExcess, unread } from '../store/transfer/unread.ts'
import { placeOfLog } from './text-log.ts'
import { serverRTC, storeOpenTexts } from './text-relay.ts'
import { type as shared_type } from './text-store.ts'

/** What another program holds for a moment. */
const held = vi.hoisted(() => new Set<string>())
/** What takes long to be read, by the end of its path. */
const slow = vi.hoisted(() => new Map<string, () => Promise<void>>())
/** While others are busy. */
const busy = vi.hoisted(() => ({ over: Promise.resolve() }))
vi.mock('../store/disk/slices.ts', async (load) => {
  const slices = await load<typeof import('../store/disk/slices.ts')>()
  const readSmallText = async (full_path: string) => {
    if (held.has(path.basename(full_path))) throw new CodedError('cant_be_read_now')
    for (const [end, isRead] of slow) if (full_path.endsWith(end)) await isRead()
    return slices.readSmallText(full_path)
  }
  const giveWay = () => busy.over.then(slices.giveWay)
  return { ...slices, readSmallText, giveWay }
})

const Delta = quillDelta.default
const project = 'spaces/s/projects/p'
const poem = `${project}/poem.txt.meta.txt`
const ana = 'authors/ana'

let server: Server
let cleanUp: () => Promise<void>
let sockets: WebSocket[]
let by_ana: object

beforeEach(async () => {
  cleanUp = await makeTestContent()
  await tokens.init()
  // sweeps come when a test asks for them: a busy machine would answer too late for any that come by themselves
  vi.useFakeTimers({ toFake: ['setInterval'] })
  await startRelay()
  sockets = []
  await store('spaces/s/meta.txt', '"title" = "S"')
  await store(`${project}/meta.txt`, `"$contributors" = ["${ana}"]`)
  await store(poem, '"$type" = "text"\n"$media_filename" = "poem.txt"')
  await store(`${project}/poem.txt`, 'Once')
  by_ana = { token: tokens.createAndStoreToken({ path_to_folder: ana }), token_path: ana }
})
afterEach(async () => {
  vi.useRealTimers()
  for (const socket of sockets) socket.terminate()
  server.close()
  notices.removeAllListeners()
  await tokens.updateTokensFile()
  await cleanUp()
})

async function startRelay() {
  server = createServer()
  serverRTC(server)
  await once(server.listen(0), 'listening')
}

const sweep = () => vi.advanceTimersByTime(5000)

/** Ends all connections and waits until both ends know it. */
async function leaveAll() {
  for (const socket of sockets) socket.close()
  await expect.poll(() => sockets.every(({ readyState }) => readyState === WebSocket.CLOSED)).toBe(true)
  const count = () => new Promise((resolve) => server.getConnections((_, count) => resolve(count)))
  await expect.poll(count).toBe(0)
}

async function store(file: ContentPath, fields: string) {
  const full_path = path.join(runtime.pathToUserContent, file)
  await mkdir(path.dirname(full_path), { recursive: true })
  await writeFile(full_path, fields)
}

function connect(credentials: object | undefined, id = sharedTextId(poem)) {
  const { port } = server.address() as AddressInfo
  const protocol = credentials && Buffer.from(JSON.stringify(credentials)).toString('base64url')
  const socket = new WebSocket(`ws://localhost:${port}/isSharedb?path_to_meta=${id}`, protocol)
  sockets.push(socket)
  const connection = new Connection(socket as never)
  connection.on('error', () => {})
  return { socket, connection, closed: once(socket, 'close').then(([code]) => code as number) }
}

/** Resolves with the code of the refusal, if there is one. */
const outcome = (ask: (answer: (error?: unknown) => void) => void) =>
  new Promise<unknown>((resolve) => ask((error) => resolve((error as { code?: string } | null)?.code)))

async function open(doc: Doc) {
  doc.on('error', () => {})
  expect(await outcome((answer) => doc.subscribe(answer))).toBeUndefined()
  return doc
}

/** Nothing once somebody is let in, else the code that ended their connection. */
const admission = ({ connection, closed }: ReturnType<typeof connect>, id = sharedTextId(poem)) =>
  Promise.race([closed, open(connection.get(shared_texts, id)).then(() => undefined)])

async function edit(credentials = by_ana) {
  const { connection, socket } = connect(credentials)
  return { socket, doc: await open(connection.get(shared_texts, sharedTextId(poem))) }
}

const create = (doc: Doc, text: string) =>
  outcome((answer) => doc.create(new Delta().insert(text) as never, 'rich-text', answer))
const type = (doc: Doc, index: number, text: string, by?: string) =>
  outcome((answer) => doc.submitOp({ ...new Delta().retain(index).insert(text), by } as never, {}, answer))
/** Why a change isn't taken that no editor sends. */
function refusal({ connection, id }: Doc, v: number | null, ops: object[], change: object = { op: { ops } }) {
  connection.send({ a: 'op', c: shared_texts, d: id, v, seq: 1, x: {}, ...change })
  return new Promise<unknown>((resolve) =>
    connection.on(
      'receive',
      ({ data }) => 'error' in data && resolve((data.error as { code?: string }).code),
    ),
  )
}
const textOf = (doc: Doc) => new Delta(doc.data).ops.map(({ insert }) => insert).join('')

describe('a shared text', () => {
  it('keeps the letters of each writer together, though they cross on their way', async () => {
    const writers = await Promise.all(
      ['ana', 'ben', 'cléa'].map(async (by) => ({ by, doc: (await edit()).doc })),
    )
    await create(writers[0]!.doc, 'The sea.\n')
    await expect.poll(() => writers.every(({ doc }) => doc.type)).toBe(true)
    const letters = writers.flatMap(({ by, doc }) => {
      doc.preventCompose = true
      return [...by].map((letter, place) => type(doc, 4 + place, letter, by))
    })
    expect(await Promise.all(letters)).toEqual(letters.map(() => undefined))
    const all = writers.map(() => 'The anabencléasea.\n')
    await expect.poll(() => writers.map(({ doc }) => textOf(doc))).toEqual(all)
  })

  it('waits for those whose line is away, and for a server that was killed', async () => {
    const [{ doc, socket }, other] = [await edit(), await edit()]
    await create(doc, 'The sea\n')
    await expect.poll(() => other.doc.type).toBeTruthy()
    socket.close()
    await once(socket, 'close')
    expect(await type(other.doc, 7, ' is deep')).toBeUndefined()
    const arrived = type(doc, 0, 'Look! ')
    await leaveAll()
    sweep()

    const former = server
    await startRelay()
    former.close()
    for (const { connection } of [doc, other.doc])
      (connection as Connection & { bindToSocket(socket: unknown): void }).bindToSocket(
        connect(by_ana).socket,
      )
    expect(await arrived).toBeUndefined()
    for (const text of [doc, other.doc, (await edit()).doc])
      await expect.poll(() => textOf(text)).toBe('Look! The sea is deep\n')
  })

  it('goes on for as long as the stored text is the one that came from it', async () => {
    const save = async (text: string, is_shared = true) => {
      await store(`${project}/poem.txt`, text)
      cache.deleteBelow({ path: project })
      notices.emit('textStored', poem, text, is_shared)
    }
    const restart = async () => {
      await leaveAll()
      sweep()
      server.close()
      await startRelay()
    }
    const { doc } = await edit()
    await create(doc, 'Once\n')
    await type(doc, 4, ' more')
    await save('Once more')
    const behind = doc.version!
    for (const rest of [leaveAll, restart]) {
      await rest()
      const next = (await edit()).doc
      expect(textOf(next)).toBe('Once more\n')
      expect(next.version).toBe(behind)
    }
    // the server ends in the middle of a save
    notices.emit('textComes', poem, 'Once and more')
    await restart()
    expect((await edit()).doc.version).toBe(behind)
    await updateFile({ path_to_meta: poem, data: { $content: 'Once and more' }, is_shared: true })
    await restart()
    expect((await edit()).doc.version).toBe(behind)
    // or in the middle of one that comes from elsewhere
    await updateFile({ path_to_meta: poem, data: { $content: 'By a script' } })
    await restart()
    expect((await edit()).doc.type).toBeNull()
    await create((await edit()).doc, 'By a script\n')
    const { socket } = await edit()
    await save('Twice', false)
    await once(socket, 'close')
    expect((await edit()).doc.type).toBeNull()
    await create((await edit()).doc, 'Twice\n')
    await restart()
    await store(`${project}/poem.txt`, 'Thrice')
    cache.deleteBelow({ path: project })
    expect((await edit()).doc.type).toBeNull()
  })

  it('begins anew after a power cut, though somebody has saved it since', async () => {
    const { doc } = await edit()
    await create(doc, 'Old words\n')
    await leaveAll()
    sweep()
    for (const name of await readdir(placeOfLog(), { recursive: true }))
      await utimes(path.join(placeOfLog(), name), 0, 0)
    notices.emit('textStored', poem, 'Once', true)
    expect((await edit()).doc.type).toBeNull()
  })

  it('goes on where its project has moved, and is read by nobody where it was', async () => {
    const { doc, socket } = await edit()
    await create(doc, 'The sea\n')
    await type(doc, 7, ' is deep')
    const moved = 'spaces/s/projects/moved'
    const full_path = (place: ContentPath) => path.join(runtime.pathToUserContent, place)
    await cp(full_path(project), full_path(moved), { recursive: true })
    notices.emit('folderLeft', project, moved)
    expect((await once(socket, 'close'))[0]).toBe(closings.removed)

    const id = sharedTextId(`${moved}/poem.txt.meta.txt`)
    const next = await open(connect(by_ana, id).connection.get(shared_texts, id))
    expect([textOf(next), next.version]).toEqual(['The sea is deep\n', doc.version])
    expect((await edit()).doc.type).toBeNull()
  })

  it('goes on where its project has moved, though somebody opened it there a moment too early', async () => {
    const { doc } = await edit()
    await create(doc, 'The sea\n')
    const moved = 'spaces/s/projects/moved'
    const full_path = (place: ContentPath) => path.join(runtime.pathToUserContent, place)
    await cp(full_path(project), full_path(moved), { recursive: true })
    const id = sharedTextId(`${moved}/poem.txt.meta.txt`)
    const join = () => open(connect(by_ana, id).connection.get(shared_texts, id))
    const early = await join()
    await create(early, 'Once\n')
    notices.emit('folderLeft', project, moved)
    // an editor then starts again with the text that has come
    expect(await type(early, 4, ' more')).toBeDefined()
    await leaveAll()
    sweep()
    expect(textOf(await join())).toBe('The sea\n')
  })

  it('is noted again after somebody has cleared up the caches', async () => {
    const { doc } = await edit()
    await create(doc, 'The sea\n')
    await rm(placeOfLog(), { recursive: true })
    await type(doc, 7, ' is deep')
    await leaveAll()
    server.close()
    await startRelay()
    expect(textOf((await edit()).doc)).toBe('The sea is deep\n')
  })

  it.each<[string, () => void]>([
    ['file', () => notices.emit('fileRemoved', project, { path_to_folder: project, path_to_meta: poem })],
    ['project', () => notices.emit('folderLeft', project)],
    // the server didn't hear of it, and a copy has the same words and dates
    ['project by hand', () => notices.emit('folderArrives', project)],
  ])('of a %s that was removed is read by nobody who makes the same again', async (_what, remove) => {
    const { doc } = await edit()
    await create(doc, 'A secret\n')
    await leaveAll()
    sweep()
    remove()
    expect((await edit()).doc.type).toBeNull()
  })

  it('that was forgotten begins anew for an editor of before', async () => {
    const { doc } = await edit()
    await create(doc, 'Once\n')
    notices.emit('fileRemoved', project, { path_to_folder: project, path_to_meta: poem })
    await leaveAll()
    const next = (await edit()).doc
    expect(next.type).toBeNull()
    await create(next, 'Twice\n')
    for (let n = 0; n < 3; n++) await type(next, 0, 'x')

    const { connection } = connect(by_ana)
    const returning = connection.get(shared_texts, doc.id)
    returning.version = doc.version
    expect(await outcome((answer) => returning.subscribe(answer))).toBe('not_found')
  })

  const media = { type: 'image', meta_filename: 'hen.jpg.meta.txt' }
  it.each([
    { ops: [{ retain: 99 }] },
    { ops: [{ retain: 3 }, { insert: { media } }] },
    { ops: [{ insert: 'x' }], by: 1 },
    [{ insert: 'x' }],
    ...[null, ['x'], {}, { video: 'x' }, { media, x: 1 }, { media: { ...media, type: 'map' } }].map(
      (insert) => ({ ops: [{ insert }] }),
    ),
  ])('takes no change that leaves something else than a text: %o', async (op) => {
    const { doc } = await edit()
    await create(doc, 'Short\n')
    await outcome((answer) => doc.submitOp(new Delta().insert({ media }) as never, {}, answer))
    const { connection } = connect(by_ana)
    const other = await open(connection.get(shared_texts, doc.id))
    connection.send({
      a: 'op',
      c: shared_texts,
      d: doc.id,
      v: other.version,
      seq: 1,
      x: {},
      op,
    })
    await once(connection, 'receive')
    expect(new Delta((await edit()).doc.data).ops).toEqual([{ insert: { media } }, { insert: 'Short\n' }])
  })
})

it('a text that another program holds lets its writers in a moment later', async () => {
  for (const name of ['poem.txt', 'poem.txt.meta.txt']) {
    held.add(name)
    expect(await admission(connect(by_ana))).toBe(1013)
    held.clear()
    expect(await admission(connect(by_ana))).toBeUndefined()
  }
})

describe('nothing that somebody sends ends the relay:', () => {
  beforeEach(() => {
    allowed.unread = 250_000_000
    // a small program ends no line for what waits there
    vi.spyOn(process.memoryUsage, 'rss').mockReturnValue(Infinity)
  })
  const greet = async () => {
    const { port } = server.address() as AddressInfo
    const stream = createConnection(port)
    await once(stream, 'connect')
    return stream.on('error', () => {})
  }
  const upgrade = (address: string) =>
    `GET ${address} HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n` +
    'Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\nSec-WebSocket-Version: 13\r\n\r\n'

  it.each(['/elsewhere', '/isSharedb', '/isSharedb?path_to_meta=%'])(
    'a connection to %s that breaks off',
    async (address) => {
      const stream = await greet()
      stream.write(`${upgrade(address)}\xff\xff\xff\xff`)
      await wait(50)
      stream.resetAndDestroy()
      await wait(50)
      expect((await edit()).doc.subscribed).toBe(true)
    },
  )

  it('long messages that never end, of which the oldest go', async () => {
    const length = 2 * longest_body
    const head = Buffer.from([0x81, 0xff, ...new Array<number>(12).fill(0)])
    head.writeUInt32BE(length, 6)
    const unfinished = Buffer.concat([head, Buffer.alloc(length - 1)])
    const ended: number[] = []
    for (let n = 0; n < 33; n++) {
      const stream = await greet()
      stream.on('close', () => ended.push(n))
      stream.write(upgrade(`/isSharedb?path_to_meta=${sharedTextId(poem)}`))
      await once(stream, 'data')
      await new Promise((sent) => stream.write(unfinished, sent))
    }
    await expect.poll(() => ended.length).toBeGreaterThan(1)
    expect(Math.max(...ended)).toBeLessThan(10)
    expect((await edit()).doc.subscribed).toBe(true)
  })

  it('letters that were packed one by one, and arrive so', async () => {
    const streams: Duplex[] = []
    server.on('upgrade', (_request, stream) => streams.push(stream))
    for (let n = 0; n < 4; n++) {
      const stream = await greet()
      stream.write(upgrade(`/isSharedb?path_to_meta=${sharedTextId(poem)}`))
      await once(stream, 'data')
    }
    const letter = Buffer.from('a')
    for (const stream of streams) {
      stream.emit('data', Buffer.from([0x81, 0xff, 0, 0, 0, 0, 0, 0x70, 0, 0, 0, 0, 0, 0]))
      for (let n = 0; n < 200_000; n++) stream.emit('data', letter)
    }
    dropExcess()
    expect(streams.map(({ destroyed }) => destroyed)).toEqual([true, true, false, false])
  })

  it('long texts that somebody asks for and never reads', async () => {
    const { doc } = await edit()
    await create(doc, 'x'.repeat(longest_body - 100))
    const ask = JSON.stringify({ a: 'f', c: shared_texts, d: sharedTextId(poem) })
    for (let n = 0; n < 40; n++) {
      const { socket } = connect(by_ana)
      await once(socket, 'open')
      socket.pause()
      for (let time = 0; time < 3; time++) socket.send(ask)
    }
    const count = () => new Promise<number>((resolve) => server.getConnections((_, count) => resolve(count)))
    // before any sweep finds them silent; the system may hold the first answer to each
    while ((await count()) > 35) await wait(100, dropExcess())
  })

  it('thousands of messages in one packet', async () => {
    const { socket, closed } = connect(by_ana)
    await once(socket, 'open')
    for (let n = 0; n < 5000; n++) socket.send('{}')
    expect(await closed).toBe(1006)
  })

  it.each([
    ['an empty message', 1, true, 200],
    ['millions of messages', 2_000_000, true, 503],
    ['a message on the line of somebody else', 1, false, 400],
  ])('%s in one request', async (_what, count, is_own, status) => {
    const { port } = server.address() as AddressInfo
    const address = `http://localhost:${port}/isSharedb/requests/?EIO=4&transport=polling&path_to_meta=${sharedTextId(poem)}`
    const headers = { authorization: JSON.stringify(by_ana) }
    const greeting = await fetch(address, { headers })
    const { sid } = JSON.parse((await greeting.text()).slice(1))
    const body = Array(count).fill('4').join('\x1e')
    const request = { method: 'POST', body, ...(is_own && { headers }) }
    // who still sends may miss the answer
    const answer = await fetch(`${address}&sid=${sid}`, request).catch(() => ({ status: 503 }))
    expect(answer.status).toBe(status)
    expect((await edit()).doc.subscribed).toBe(true)
  })

  it.each(['null', '1', '[]', 'x', '"x"'])('%s for a message', async (message) => {
    const { socket, closed } = connect(by_ana)
    await once(socket, 'open')
    for (let n = 0; n < 3; n++) socket.send(message)
    expect(await closed).toBe(1007)
  })

  it('records that make no sense', async () => {
    const { socket } = connect(by_ana)
    await once(socket, 'open')
    const c = shared_texts
    const d = sharedTextId(poem)
    const values = [
      undefined,
      null,
      -1,
      1e99,
      'x',
      '__proto__',
      [],
      [null],
      {},
      { ops: [null] },
      { ops: [{ insert: {} }] },
    ]
    const changes = [
      ...values,
      [{ retain: -1 }],
      [{ retain: 1, attributes: 1 }],
      [{ insert: 'x', attributes: [] }],
    ]
    for (const a of ['hs', 'f', 's', 'u', 'op', 'pp', 'p', 'bs', 'nf', 'x'])
      for (const value of values) {
        socket.send(JSON.stringify({ a, c, d, v: value, id: value, protocol: value, seq: value, x: value }))
        socket.send(JSON.stringify({ a, c, d, create: { type: 'rich-text', data: value }, seq: 1, v: null }))
      }
    for (const [seq, op] of changes.entries())
      socket.send(JSON.stringify({ a: 'op', c, d, seq, op, x: {}, v: null }))
    await wait(200)
    expect((await edit()).doc.subscribed).toBe(true)
  })

  it('a text that grows beyond what can be saved', async () => {
    const { doc, socket } = await edit()
    await create(doc, 'a'.repeat(longest_body - 1000))
    expect(await type(doc, 0, 'b'.repeat(500))).toBeUndefined()
    void type(doc, 0, 'c'.repeat(1000))
    expect(await once(socket, 'close').then(([code]) => code)).toBe(4413)
    expect(textOf((await edit()).doc)).toHaveLength(longest_body - 500)
  })

  it('an attribute that is long and stands everywhere', async () => {
    const { doc, socket } = await edit()
    const colours = Array.from({ length: 2000 }, (_, n) => ({ insert: 'a', attributes: { color: n } }))
    await outcome((answer) => doc.create(new Delta(colours) as never, 'rich-text', answer))
    void outcome((answer) =>
      doc.submitOp(new Delta().retain(2000, { link: 'x'.repeat(1_000_000) }) as never, {}, answer),
    )
    expect(await once(socket, 'close').then(([code]) => code)).toBe(4413)
  })

  it.each([
    ['thousands of attributes for each letter', Object.fromEntries(Array(3000).fill(1).entries())],
    ['an attribute that holds thousands', { list: Array(3000).fill(1) }],
  ])('%s', async (_what, attributes) => {
    const { doc } = await edit()
    const letters = Array.from({ length: 3000 }, (_, n) => ({ insert: 'a', attributes: { color: n } }))
    await outcome((answer) => doc.create(new Delta(letters) as never, 'rich-text', answer))
    expect(await refusal(doc, doc.version, [{ retain: 3000, attributes }])).toBe('not_allowed')
  })

  it.each([
    { insert: 'a', attributes: { 1000: 1 } },
    { insert: { media: { type: 'image', meta_filename: 'a', 1000: 1 } } },
  ])('a number where a name belongs, which takes twelve kilobytes: %o', async (piece) => {
    const { doc } = await edit()
    for (const data of [[piece], { ops: [piece] }])
      expect(await refusal(doc, null, [], { create: { type: 'rich-text', data } })).toBe('not_allowed')
    await create(doc, 'Once\n')
    expect(await refusal(doc, doc.version, [piece])).toBe('not_allowed')
  })
})

it('changes are kept up to a limit, and whoever is further behind reads the text anew', async () => {
  const { doc } = await edit()
  await create(doc, 'Once\n')
  const behind = doc.version!
  const much = 'x'.repeat(2_500_000)
  for (let n = 0; n < 8; n++) {
    await type(doc, 0, much)
    await outcome((answer) => doc.submitOp(new Delta().delete(much.length) as never, {}, answer))
  }
  const late = connect(by_ana).connection.get(shared_texts, doc.id)
  late.version = behind
  expect(await outcome((answer) => late.subscribe(answer))).toBe('not_found')
  expect(textOf((await edit()).doc)).toBe('Once\n')
})

it('a change of many pieces, or that many others split, is refused, for it would hold everybody', async () => {
  const { doc } = await edit()
  await create(doc, `${'x'.repeat(3000)}\n`)
  const late = (await edit()).doc
  const patches = Array.from({ length: 3000 }, (_, n) => ({ retain: 1, attributes: { bold: n % 2 > 0 } }))
  const behind = late.version!
  doc.preventCompose = true
  await Promise.all(Array.from({ length: 300 }, (_, n) => type(doc, 3 * n + 1, 'y')))
  const whole = { retain: 3000, attributes: { bold: true } }
  for (const pieces of [patches, [whole]])
    expect(await refusal(late, behind, pieces)).toBe('changed_meanwhile')
})

it('requests pass while somebody asks on and on for all that they missed of a short text', async () => {
  const { doc, socket } = await edit()
  await create(doc, `${'x'.repeat(9000)}\n`)
  const behind = doc.version!
  const patches = Array.from({ length: 8000 }, () => ({ retain: 1 }))
  for (let n = 0; n < 9; n++) await outcome((answer) => doc.submitOp({ ops: patches } as never, {}, answer))
  let answered = 0
  socket.on('message', (message) => (answered += String(message).startsWith('{"a":"f"') ? 1 : 0))
  for (let n = 0; n < 20; n++) socket.send(JSON.stringify({ a: 'f', c: shared_texts, d: doc.id, v: behind }))
  let rounds = 0
  for (; answered < 20; rounds++) await nextTurn()
  expect(rounds).toBeGreaterThan(1000)
})

it('requests pass between the many changes of a text that is long to work on', async () => {
  const { doc, socket } = await edit()
  const letters = Array.from({ length: 30_000 }, (_, place) => ({
    insert: 'a',
    attributes: { size: place % 2 },
  }))
  await outcome((answer) => doc.create(new Delta(letters) as never, 'rich-text', answer))
  let answered = 0
  socket.on('message', () => answered++)
  const change = {
    a: 'op',
    c: shared_texts,
    d: doc.id,
    v: doc.version,
    x: {},
    op: { ops: [{ insert: 'b' }] },
  }
  for (let seq = 10; seq < 50; seq++) socket.send(JSON.stringify({ ...change, seq }))
  const began = performance.now()
  let longest = 0
  for (let last = began; answered < 40; last = performance.now()) {
    await nextTurn()
    longest = Math.max(longest, performance.now() - last)
  }
  expect(longest).toBeLessThan((performance.now() - began) / 3)
})

it('requests pass while all of the many windows in which somebody has a text open hear of a long word', async () => {
  const { doc } = await edit()
  await create(doc, 'Once\n')
  const windows = await Promise.all(Array.from({ length: 30 }, () => edit()))
  const word = 'x'.repeat(200_000)
  const rounds = new Set<number>()
  let round = 0
  const { send } = WebSocket.prototype
  const sending = vi.spyOn(WebSocket.prototype, 'send').mockImplementation(function (
    this: WebSocket,
    ...told
  ) {
    if (Buffer.isBuffer(told[0]) && told[0].length > word.length) {
      rounds.add(round)
      for (const end = performance.now() + 5; performance.now() < end;);
    }
    return (send as (...told: unknown[]) => void).apply(this, told)
  })
  void type(doc, 0, word)
  const haveAll = () => windows.every((window) => textOf(window.doc).length > word.length)
  for (; !haveAll(); round++) await nextTurn()
  sending.mockRestore()
  expect(rounds.size).toBeGreaterThan(3)
})

it('counts every letter that waits for a window behind a long word, or they would fill the memory', async () => {
  const { doc } = await edit()
  await create(doc, 'Once\n')
  const windows = await Promise.all(Array.from({ length: 20 }, () => edit()))
  const { promise, resolve } = Promise.withResolvers<void>()
  busy.over = promise
  void type(doc, 0, 'x'.repeat(1_000_000))
  const count = () => [...unread].reduce((sum, one) => sum + one.length(), 0)
  await expect.poll(count).toBeGreaterThan(10_000_000)
  const before = count()
  for (const { doc } of windows) void type(doc, 0, 'a')
  await expect.poll(() => count() - before).toBeGreaterThan(150_000)
  resolve()
  await expect.poll(count).toBe(0)
})

it('the letters of a word wait for no crowd at the same address whose changes take long', async () => {
  const [ben, ...crowd] = Array.from({ length: 13 }, (_, n) => `authors/${n}`)
  await store(`${project}/meta.txt`, `"$contributors" = ${JSON.stringify([ben, ...crowd])}`)
  await store(`${project}/book.txt.meta.txt`, '"$type" = "text"\n"$media_filename" = "poem.txt"')
  const loginOf = (token_path = '') => ({
    token: tokens.createAndStoreToken({ path_to_folder: token_path }),
    token_path,
  })
  const { doc } = await edit(loginOf(ben))
  await create(doc, 'Once\n')
  const id = sharedTextId(`${project}/book.txt.meta.txt`)
  const lines = crowd.map((who) => connect(loginOf(who), id))
  await Promise.all(lines.map(({ connection }) => once(connection, 'connected')))
  await create(lines[0]!.connection.get(shared_texts, id), 'x'.repeat(600_000))

  const { apply } = shared_type
  const applying = vi.spyOn(shared_type, 'apply').mockImplementation((text, change) => {
    const began = process.threadCpuUsage().user
    while (change.ops[0]!.insert === 'long' && process.threadCpuUsage().user < began + 40_000);
    return apply(text, change)
  })
  let changed = 0
  const changeAll = (seq: number) =>
    lines.map(async ({ socket }) => {
      const op = { ops: [{ insert: 'long' }] }
      socket.send(JSON.stringify({ a: 'op', c: shared_texts, d: id, v: null, seq, x: {}, op }))
      await once(socket, 'message')
      changed++
    })
  await Promise.all(changeAll(10))
  changed = 0
  const all = changeAll(11)
  await Promise.race(all)
  for (const letter of 'butterflies') await type(doc, 0, letter)
  const changed_before = changed
  await Promise.all(all)
  applying.mockRestore()
  expect(changed_before).toBeLessThan(6)
})

it('a long text that rests is read without making all its changes once more', async () => {
  const { doc } = await edit()
  await create(doc, `${'x'.repeat(1_000_000)}\n`)
  doc.preventCompose = true
  await Promise.all(Array.from({ length: 100 }, () => type(doc, 0, 'y')))
  await leaveAll()
  sweep()
  const repeated = vi.spyOn(shared_type, 'apply')
  const text = textOf((await edit()).doc)
  const { length } = repeated.mock.calls
  repeated.mockRestore()
  expect(text).toHaveLength(1_000_101)
  expect(length).toBeLessThan(30)
})

describe('writers', () => {
  const cases: [string, () => object | undefined, string, number | undefined][] = [
    ['nobody in particular', () => undefined, poem, 4403],
    ['somebody whose login has ended', () => ({ token: 'x', token_path: ana }), poem, 4440],
    ['a contributor', () => by_ana, poem, undefined],
    ['a contributor, for a text of the folder itself', () => by_ana, project, 4403],
    ['a contributor, for another field', () => by_ana, `${poem}?f1`, 4403],
    ['a contributor, elsewhere', () => by_ana, 'spaces/s', 4403],
    ['a contributor, for a file that is gone', () => by_ana, `${project}/gone.txt.meta.txt`, 4404],
    ['a contributor, for no text at all', () => by_ana, '', 4403],
  ]
  it.each(cases)('%s', async (_who, credentials, place, code) => {
    const id = place && sharedTextId(place)
    expect(await admission(connect(credentials(), id), id)).toBe(code)
  })

  it('come from no page of another site', async () => {
    const { port } = server.address() as AddressInfo
    const isLetIn = (origin: string) => {
      const socket = new WebSocket(`ws://localhost:${port}/isSharedb`, { origin })
      sockets.push(socket)
      return once(socket, 'open').then(
        () => true,
        () => false,
      )
    }
    // also behind a server with a certificate
    for (const protocol of ['https', 'http'] as const) {
      runtime.settings.protocol = protocol
      expect(await isLetIn(`https://localhost:${port}`)).toBe(true)
      for (const origin of ['https://elsewhere.example', 'null']) expect(await isLetIn(origin)).toBe(false)
    }
  })

  it('need the password of the instance', async () => {
    await store('meta.txt', 'general_password = "sésame"')
    expect(await admission(connect(by_ana))).toBe(4401)
    expect(await admission(connect({ ...by_ana, general_password: 'sésame' }))).toBeUndefined()
  })

  it('read and write the text they were let in for and no other', async () => {
    const { doc } = await edit()
    await create(doc, 'Mine\n')
    await store(`${project}/other.txt.meta.txt`, '"$type" = "text"\n"$media_filename" = "poem.txt"')
    const { connection } = connect(by_ana, sharedTextId(`${project}/other.txt.meta.txt`))
    const foreign = connection.get(shared_texts, doc.id)
    foreign.on('error', () => {})
    expect(await outcome((answer) => foreign.subscribe(answer))).toBe('not_allowed')
    expect(await outcome((answer) => connection.fetchSnapshot(shared_texts, doc.id, null, answer))).toBe(
      'not_allowed',
    )
    expect(await outcome((answer) => doc.del({}, answer))).toBe('not_allowed')
  })

  it('never learn by which id the changes of another are known', async () => {
    const [one, other] = [await edit(), await edit()]
    const heard: string[] = []
    other.socket.on('message', (message) => heard.push(String(message)))
    await create(one.doc, 'sea')
    await type(one.doc, 0, 'The ')
    await expect.poll(() => textOf(other.doc)).toBe('The sea')
    const { id } = one.doc.connection as unknown as { id: string }
    expect(id).toBeTruthy()
    expect(heard.join()).not.toContain(id)
  })

  it('store their text before it is taken from them, and nobody waits long for one who does not answer', async () => {
    const { socket } = await edit()
    const asked = once(socket, 'message').then(([data]) => JSON.parse(String(data)))
    let is_stored = false
    const stored = storeOpenTexts('spaces/s').then(() => (is_stored = true))
    expect(await asked).toEqual({ a: store_now })
    await wait(50)
    expect(is_stored).toBe(false)
    socket.send(JSON.stringify({ a: store_now }))
    await stored

    const began = performance.now()
    await storeOpenTexts('spaces/other')
    expect(performance.now() - began).toBeLessThan(1000)
    await storeOpenTexts(poem)
    expect(performance.now() - began).toBeGreaterThan(1900)
  })

  it('log in again when somebody else has set a new password', async () => {
    const writers = [
      connect(by_ana),
      connect({ token: tokens.createAndStoreToken({ path_to_folder: ana }), token_path: ana }),
    ]
    for (const writer of writers) await admission(writer)
    await tokens.endLogins(ana, { except: (by_ana as Credentials).token })
    expect(await writers[1]!.closed).toBe(4440)
    expect(writers[0]!.socket.readyState).toBe(WebSocket.OPEN)
  })

  it('change nothing after their right has ended, though their page keeps the line open', async () => {
    const [one, other] = [await edit(), await edit({ ...by_ana })]
    await create(one.doc, 'The sea\n')
    await expect.poll(() => other.doc.type).toBeTruthy()
    vi.spyOn(one.socket, 'close').mockImplementation(() => {})
    one.socket.pause()
    await store(`${project}/meta.txt`, '"title" = "P"')
    notices.emit('rightsEnded', project)
    await once(other.socket, 'close')
    void type(one.doc, 0, 'Mine! ')
    await wait(100)
    await store(`${project}/meta.txt`, `"$contributors" = ["${ana}"]`)
    expect(textOf((await edit()).doc)).toBe('The sea\n')
  })

  it('leave at once when rights change, however long it takes to ask for theirs, and come back if they may', async () => {
    const writer = connect(by_ana)
    await admission(writer)
    const { promise: is_read, resolve: goOn } = Promise.withResolvers<void>()
    slow.set(`${project}/meta.txt`, () => is_read)
    notices.emit('rightsEnded', project)
    expect(await Promise.race([writer.closed, wait(5000)])).toBe(1013)
    slow.clear()
    goOn()
    const again = connect(by_ana)
    expect(await admission(again)).toBeUndefined()
    await store(`${project}/meta.txt`, '"title" = "P"')
    notices.emit('rightsEnded', project)
    await again.closed
    expect(await admission(connect(by_ana))).toBe(4403)
  })

  it('open a text with a long record before most of a crowd that came first', async () => {
    const fields = `"$contributors" = "everyone"\n"description" = "${'x'.repeat(60_000)}"`
    await store(`${project}/meta.txt`, fields)
    slow.set(`${project}/meta.txt`, () => wait(20))
    const ben = 'authors/ben'
    const by_ben = { token: tokens.createAndStoreToken({ path_to_folder: ben }), token_path: ben }
    let let_in = 0
    for (let n = 0; n < 50; n++) void admission(connect(by_ben)).then(() => let_in++)
    await Promise.all(sockets.map((socket) => once(socket, 'open')))
    expect(await admission(connect(by_ana))).toBeUndefined()
    slow.clear()
    expect(let_in).toBeLessThan(25)
  })

  it('leave when the text loses its file', async () => {
    // a folder that somebody renamed by hand has left without a word
    for (const event of ['folderLeft', 'folderArrives'] as const) {
      const another = connect(by_ana)
      await admission(another)
      notices.emit(event, 'spaces/s')
      expect(await another.closed).toBe(4404)
    }
  })
})
