/*
 * Drives a real HTTP server with the hub attached and checks what its windows get to hear. A test
 * writes folder records to disk, lets windows join rooms through socket.io clients, bare web
 * sockets or polling requests, then emits on the shared `notices` or changes logins and looks at
 * what came. The server, the list of clients and the content are made anew for each test and taken
 * down after it. Since a notice needs time to arrive, a test either waits for answers that follow
 * it on the same connection or polls until the expected state holds. Several tests count, hold
 * back or replace turns of `giveWay` to put one event right in the middle of another.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, writeFile } from 'node:fs/promises'
import { createServer, type Server } from 'node:http'
import { Socket as Stream, type AddressInfo } from 'node:net'
import path from 'node:path'
import type { Duplex } from 'node:stream'
import { setImmediate as nextRound, setTimeout as wait } from 'node:timers/promises'
import { io, type Socket } from 'socket.io-client'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { WebSocket } from 'ws'
import type { ClientToServerEvents, JoinRoom, Presence, ServerToClientEvents } from '#common/notices.ts'
import type { ContentPath } from '#common/records.ts'
import { notices } from '../notices.ts'
import * as tokens from '../rights/tokens.ts'
import { Exporter } from '../tasks/exporter.ts'
import { runtime } from '../runtime.ts'
import { workFor } from '../store/disk/queues.ts'
import { giveWay } from '../store/disk/slices.ts'
import { makeTestContent } from '../store/testing/content.ts'
import { init, noteLength } from './hub.ts'
import { sessionOfWindow } from './sessions.ts'
import { addUser, getAllUsers, showPage, userLeft } from './users.ts'

// With `spy: true` the module keeps its real behaviour, but its exports can be counted and
// overridden. The tests use that on `giveWay` to measure how many turns some work takes, or to
// stop it at a chosen moment.
vi.mock('../store/disk/slices.ts', { spy: true })

type Client = Socket<ServerToClientEvents, ClientToServerEvents>

const project = 'spaces/s/projects/p'
const ana = 'authors/ana'
/**
 * Set by `beforeEach` and read by the helpers when they are called, so a helper works on the
 * server and clients of the running test.
 */
let server: Server
let cleanUp: () => Promise<void>
let clients: Client[]

// Leaves a project without a `$status`, which strangers may join; tests about private places
// overwrite that record. Port 0 lets the system choose a free port, which is why each helper asks
// `server.address()` for it.
beforeEach(async () => {
  cleanUp = await makeTestContent()
  await tokens.init()
  server = createServer()
  init(server)
  await once(server.listen(0), 'listening')
  clients = []
  await store('spaces/s', 'title = "S"')
  await store(project, `"$contributors" = ["${ana}"]`)
})
afterEach(async () => {
  // The clients go first because `server.close` calls back only once the connections have ended.
  for (const client of clients) client.disconnect()
  // The next test must not hear these people leave.
  await new Promise((closed) => server.close(closed))
  // `notices` outlives a test, as it belongs to its module. Listeners left on it would react to
  // the next test's notices too.
  notices.removeAllListeners()
  await tokens.updateTokensFile()
  await cleanUp()
})

/**
 * Replaces the whole record, it doesn't merge: storing only `"$status" = "private"` for the
 * project also drops ana from its contributors. It emits no notice either, so a test that takes
 * rights away has to emit `rightsEnded` or the like itself. Parent folders are made where needed,
 * but without a record of their own.
 */
async function store(path_to_folder: ContentPath, fields: string) {
  const folder = path.join(runtime.pathToUserContent, path_to_folder)
  await mkdir(folder, { recursive: true })
  await writeFile(path.join(folder, 'meta.txt'), fields)
}

/**
 * Opens one window and resolves once the server has told it its session. `from` sets the address
 * the window seems to come from, so tests can put windows into one household or into several.
 * `forceNew` gives each call a connection of its own instead of a shared one, and without
 * reconnection a window that the server ends stays ended, which some tests wait for.
 */
async function connect(auth: object = {}, from = '203.0.113.1', transport = 'websocket') {
  const { port } = server.address() as AddressInfo
  const client: Client = io(`http://localhost:${port}`, {
    auth,
    extraHeaders: { 'X-Forwarded-For': from },
    forceNew: true,
    reconnection: false,
    transports: [transport],
  })
  clients.push(client)
  const session = await new Promise<{ sessionID: string; userID: string }>((resolve) =>
    client.on('session', resolve),
  )
  // Listening starts after the session has come, so `heard` begins empty. Each entry is cut down
  // to the name and the folder, or the whole notice where it has no `path_to_folder`:
  // `['folderUpdated', project]`, but `['roomClosed', { room }]`.
  const heard: unknown[] = []
  client.onAny((name, notice) => heard.push([name, notice.path_to_folder ?? notice]))
  return { client, heard, ...session }
}

/**
 * Resolves with the server's answer, `false` for a room that stays shut and a number above zero
 * for one that opens. It rejects if no answer comes within 30 seconds, so a lost answer fails the
 * test instead of hanging it.
 */
const join = (client: Client, request: JoinRoom) => client.timeout(30_000).emitWithAck('joinRoom', request)

/** Waits until every window has what was sent to it: the answers to its messages follow. */
const arrival = () => Promise.all(clients.map((client) => join(client, { room: 'task_none' })))

/**
 * Emits a change whose size is set by its title, and doesn't wait: the tests that use it look at
 * what happens while such a notice is still under way.
 */
function tellOf(letters: number) {
  const changed_data = { title: 'x'.repeat(letters) }
  notices.emit('folderUpdated', project, { path_to_folder: project, changed_data })
}

/**
 * Uses the room as the folder of the notice too, so `heard` shows which room it came through. Once
 * it resolves, a window that was to hear it has done so, which lets a test also conclude that a
 * window heard nothing.
 */
async function tell(room: string) {
  notices.emit('folderUpdated', room, { path_to_folder: room, changed_data: {} })
  await arrival()
}

describe('rooms', () => {
  // Expects a single entry from three notices: joining twice doesn't double what is heard, a
  // notice for the folder above stays in that folder's room, and the last one comes after leaving.
  it('bring the notices of what was joined, until it is left', async () => {
    const { client, heard } = await connect()
    await join(client, { room: project })
    await join(client, { room: project })
    await tell(project)
    await tell('spaces/s/projects')
    client.emit('leaveRoom', { room: project })
    // `leaveRoom` is sent without asking for an answer, so this waits until the server has dealt
    // with it. Otherwise the next notice might still find the window in the room.
    await arrival()
    await tell(project)
    expect(heard).toEqual([['folderUpdated', project]])
  })

  // The second window names ana's account without her token, and then with a made-up one. Both
  // count as no login at all, so it hears as little as the stranger.
  it('of private folders open for contributors alone', async () => {
    await store(project, `"$status" = "private"\n"$contributors" = ["${ana}"]`)
    const token = tokens.createAndStoreToken({ path_to_folder: ana })
    const [stranger, liar, contributor] = [
      await connect(),
      await connect({ token_path: ana }),
      await connect(),
    ]
    await join(stranger.client, { room: project })
    await join(liar.client, { room: project, token: 'made up', token_path: ana })
    await join(contributor.client, { room: project, token, token_path: ana })
    await tell(project)
    expect([stranger, liar, contributor].map(({ heard }) => heard.length)).toEqual([0, 0, 1])
  })

  // Runs once for rights that end in a folder and once for a folder that arrives at the same path.
  // In both cases the record on disk is already private when the notice goes out, and it is what
  // decides who stays.
  it.each<[string, () => void]>([
    ['the folder any more', () => notices.emit('rightsEnded', project)],
    ['the one that took its place', () => notices.emit('folderArrives', project)],
  ])('close for those who may not see %s', async (_what, change) => {
    const token = tokens.createAndStoreToken({ path_to_folder: ana })
    const [stranger, contributor] = [await connect(), await connect()]
    await join(stranger.client, { room: project })
    await join(stranger.client, { room: `${project}/publications` })
    await join(contributor.client, { room: project, token, token_path: ana })
    await store(project, `"$status" = "private"\n"$contributors" = ["${ana}"]`)
    change()
    // The rooms beneath the folder close as well: the stranger had joined the project and its
    // publications, and both depend on the project's record.
    const closed = [project, `${project}/publications`].map((room) => ['roomClosed', { room }])
    await expect.poll(() => stranger.heard).toEqual(expect.arrayContaining(closed))
    // Polled, because it takes a while to find out who may stay. `heard` is emptied before each
    // try, so the counts belong to this try alone. The contributor joined just the project and
    // hears one of the two notices, hence `[0, 1]`.
    const hearNow = async () => {
      for (const { heard } of [stranger, contributor]) heard.length = 0
      await tell(project)
      await tell(`${project}/publications`)
      return [stranger, contributor].map(({ heard }) => heard.length)
    }
    await expect.poll(hearNow).toEqual([0, 1])
  })

  it('close at once for a whole class, however busy others keep the server', async () => {
    // Each pupil has a login of their own, so there are thirty different people to judge rather
    // than one judged thirty times.
    const pupils = Array.from({ length: 30 }, (_, n) => `authors/pupil-${n}`)
    await store(project, `"$status" = "private"\n"$contributors" = ${JSON.stringify(pupils)}`)
    let closed = 0
    for (const token_path of pupils) {
      const { client } = await connect()
      const token = tokens.createAndStoreToken({ path_to_folder: token_path })
      await join(client, { room: project, token, token_path })
      client.on('roomClosed', () => closed++)
    }
    await store(project, '"$status" = "private"')
    // Joining took turns as well. Clearing the count here leaves those that closing takes, and
    // fewer than five for thirty pupils means that they don't wait for a turn one by one.
    vi.mocked(giveWay).mockClear()
    notices.emit('rightsEnded', project)
    await vi.waitFor(() => expect(closed).toBe(pupils.length))
    expect(vi.mocked(giveWay).mock.calls.length).toBeLessThan(5)
  })

  it('tell nothing while it is found out who may still hear, and those join again', async () => {
    const [stranger, contributor] = [await connect(), await connect()]
    const login = { token: tokens.createAndStoreToken({ path_to_folder: ana }), token_path: ana }
    await join(stranger.client, { room: project })
    await join(contributor.client, { room: project, ...login })
    await store(project, `"$status" = "private"\n"$contributors" = ["${ana}"]`)
    // The two notices follow each other without an `await`, so the second one falls into the time
    // in which it isn't known yet who may hear. Neither window gets it; both are told that the
    // room has closed, the contributor too, who may simply join again.
    notices.emit('rightsEnded', project)
    notices.emit('fileRemoved', project, { path_to_folder: project, path_to_meta: 'secret' })
    await arrival()
    for (const { heard } of [stranger, contributor])
      expect(heard).toEqual([['roomClosed', { room: project }]])
    expect(await join(stranger.client, { room: project })).toBe(false)
    expect(await join(contributor.client, { room: project, ...login })).toBeGreaterThan(0)
    await tell(project)
    // The stranger still has just the `roomClosed` from before. The contributor has that one and
    // the notice sent after joining again, which makes two.
    expect([stranger, contributor].map(({ heard }) => heard.length)).toEqual([1, 2])
  })

  it('let those in who come while something happens and it is found out who may still hear', async () => {
    const { client, heard } = await connect()
    const change = { path_to_folder: project, changed_data: {} }
    // Both notices are emitted in one go, so the change comes while rights are being looked at.
    const happen = () => {
      notices.emit('rightsEnded', project)
      notices.emit('folderUpdated', project, change)
    }
    // the message waits for its turn, and then for its answer
    vi.mocked(giveWay)
      .mockImplementationOnce(async () => {})
      .mockImplementationOnce(async () => happen())
    // The first turn passes at once and the second one sets off the notices, so they strike after
    // the request was taken up and before it is answered. The window must get in all the same, and
    // hear nothing of what happened before it was in.
    expect(await join(client, { room: project })).toBeGreaterThan(0)
    expect(heard).toEqual([])
  })

  // Ana has two logins. One window shows its token on connecting and again on joining, the other
  // one on connecting alone. Ending the logins except the first must find the second window by
  // what it showed when it connected.
  it('of private folders close for those whose login has ended, wherever they showed it', async () => {
    await store(project, `"$status" = "private"\n"$contributors" = ["${ana}"]`)
    const login = () => ({ token: tokens.createAndStoreToken({ path_to_folder: ana }), token_path: ana })
    const [own, stolen] = [login(), login()]
    const [owner, thief] = [await connect(own), await connect(stolen)]
    await join(owner.client, { room: project, ...own })
    await join(thief.client, { room: project })
    await tokens.endLogins(ana, { except: own.token })
    await expect.poll(() => thief.heard).toEqual([['roomClosed', { room: project }]])
    await tell(project)
    // One each, but not the same: the owner heard the change, the other window just the closing of
    // its room.
    expect([owner, thief].map(({ heard }) => heard.length)).toEqual([1, 1])
  })

  // A window counts as whoever it showed last. Once it joins a room as ben, the room it entered as
  // ana closes. `spaces`, which it had joined without any login, stays open throughout, also when
  // ana's logins end afterwards.
  it('of private folders close for a window that shows another login', async () => {
    await store(project, `"$status" = "private"\n"$contributors" = ["${ana}"]`)
    const login = (path: ContentPath) => ({
      token: tokens.createAndStoreToken({ path_to_folder: path }),
      token_path: path,
    })
    const thief = await connect()
    await join(thief.client, { room: 'spaces' })
    expect(await join(thief.client, { room: project, ...login(ana) })).toBeGreaterThan(0)
    await join(thief.client, { room: 'spaces/s', ...login('authors/ben') })
    await expect.poll(() => thief.heard).toEqual([['roomClosed', { room: project }]])
    await tokens.endLogins(ana)
    await tell(project)
    await tell('spaces')
    expect(thief.heard.slice(1)).toEqual([['folderUpdated', 'spaces']])
  })

  // Covers a folder that doesn't exist, a list within one, a list of no known kind in a space that
  // does exist, a name that is no folder path, and a file's record instead of a folder.
  it.each(['spaces/none', 'spaces/none/projects', 'spaces/s/cows', 'a.b', `${project}/a.txt.meta.txt`])(
    'are none for %s',
    async (room) => expect(await join((await connect()).client, { room })).toBe(false),
  )

  // No folder of that name was stored, only the project above it. A page may therefore follow a
  // list before its first entry is there.
  it('open for a list that is still empty', async () =>
    expect(await join((await connect()).client, { room: `${project}/publications` })).toBeGreaterThan(0))

  // The password stands in the record at the root of the content and applies to rooms and to
  // presence alike. Those who lack it still get answers, or `emitWithAck` would wait without end
  // here, but no notices follow.
  it('need the password of the instance', async () => {
    await writeFile(path.join(runtime.pathToUserContent, 'meta.txt'), 'general_password = "sesame"')
    const all = await Promise.all(
      [{}, { general_password: 'guess' }, { general_password: 'sesame' }].map((auth) => connect(auth)),
    )
    for (const { client } of all) {
      await join(client, { room: project })
      await client.emitWithAck('trackUsers')
    }
    await tell(project)
    notices.emit('userLeft', 'somebody')
    // Waits for the window that is to hear both notices, the change and the `userLeft`. By then
    // the others would have had the same time to hear something.
    await expect.poll(() => all.at(-1)!.heard.length).toBe(2)
    expect(all.map(({ heard }) => heard.length)).toEqual([0, 0, 2])
  })

  // The notices go out before anybody has joined. What is kept for late comers is the end, not the
  // status with progress 41 that straggles in after it: a page would otherwise show a failed task
  // as still running.
  it('of tasks tell late comers the last that happened', async () => {
    notices.emit('taskStatus', 'task_1', { task_id: '1', progress: 40 })
    notices.emit('taskEnded', 'task_1', { task_id: '1', event: 'failed', message: { info: 'no space left' } })
    notices.emit('taskStatus', 'task_1', { task_id: '1', progress: 41 })
    const { client, heard } = await connect()
    await join(client, { room: 'task_1' })
    expect(heard).toEqual([['taskEnded', expect.objectContaining({ event: 'failed' })]])
  })

  it('of tasks that no server remembers stay closed', async () => {
    const { client } = await connect()
    // Making the task is enough for its room to open; it isn't started here.
    const task = new Exporter({ path_to_folder: project, folder_to_export_to: project, instructions: {} })
    expect(await join(client, { room: `task_${task.id}` })).toBeGreaterThan(0)
    expect(await join(client, { room: 'task_before-the-restart' })).toBe(false)
  })

  // Thirty windows at one address send 2,900 requests each, 87,000 together, until the server ends
  // at least one of them. Somebody with a login at the same address and a newcomer at another one
  // must both still get into a room.
  it('fill no memory with what one household asks, and others are let in', async () => {
    runtime.settings.protocol = 'http'
    const by_ana = { token: tokens.createAndStoreToken({ path_to_folder: ana }), token_path: ana }
    const classmate = await connect(by_ana, '203.0.113.9')
    const many = await Promise.all(Array.from({ length: 30 }, () => connect({}, '203.0.113.9')))
    // long records are read one at a time
    const long = 'spaces/s/projects/long'
    await store(long, `list = [${'1, '.repeat(30_000)}]`)
    for (const { client } of many) for (let n = 0; n < 2900; n++) client.emit('joinRoom', { room: long })
    // The classmate keeps joining meanwhile, so the test also fails if those requests go
    // unanswered for 30 seconds.
    while (many.every(({ client }) => client.connected)) await join(classmate.client, { room: project })
    for (const { client } of [classmate, await connect()])
      expect(await join(client, { room: project })).toBeGreaterThan(0)
  })

  it('survive whatever a client sends', async () => {
    const { client, heard } = await connect({
      sessionID: {},
      token: [],
      token_path: 1,
      general_password: null,
    })
    // The cast lifts the types of the events, so that any value can be sent. Each piece of junk
    // goes out twice, as the request and in the place where a function for the answer would be.
    const send = client.emit.bind(client) as (...message: unknown[]) => void
    for (const event of ['joinRoom', 'leaveRoom', 'trackUsers', 'leaveUsers'])
      for (const junk of [undefined, null, 1, 'x', [], { room: 1 }, { room: '../..' }, { room: '__proto__' }])
        send(event, junk, junk)
    // The same connection goes on to join and to hear, so the junk neither ended it nor left it in
    // a room it didn't ask for.
    await join(client, { room: project })
    await tell(project)
    expect(heard).toEqual([['folderUpdated', project]])
  })
})

describe('presence', () => {
  // An ID of the right form that the server never gave out is replaced by a new one. A known ID is
  // taken over by a second window, which still gets a `userID` of its own: a session may span
  // several windows.
  it('belongs to a session that the server gives out', async () => {
    const [first, stranger] = [await connect(), await connect({ sessionID: '_users/0123456789abcdef' })]
    expect(first.sessionID).toMatch(/^_users\/[0-9a-f]{16}$/)
    expect(stranger.sessionID).not.toBe('_users/0123456789abcdef')
    const second = await connect({ sessionID: first.sessionID })
    expect(second.sessionID).toBe(first.sessionID)
    expect(second.userID).not.toBe(first.userID)
    first.client.disconnect()
    // Leaving forgets the one window; the session of the other stays known.
    await expect
      .poll(() => [first, second].map(({ userID }) => sessionOfWindow.get(userID)))
      .toEqual([undefined, first.sessionID])
  })

  it('tells whoever follows it who is here already, and on which page', async () => {
    const reader = await connect({ path: project })
    const watcher = await connect()
    const here: Presence[] = await watcher.client.emitWithAck('trackUsers')
    // The list is in order of arrival and holds the one who asks too, here in the last place.
    expect(here.map(({ id }) => id)).toEqual([reader.userID, watcher.userID])
    // Polled, since the page is shown some time after the session: it must first be known whether
    // the page may be told.
    await expect.poll(() => getAllUsers()[0]!.meta.path).toBe(project)
  })

  it('tells nobody the address of what is in a private place', async () => {
    await store('spaces/s', '"$status" = "private"')
    // Privacy comes down from the space: its project, a list in that and even a path with nothing
    // behind it are shown as an empty path. So the four windows yield three empty paths and
    // `spaces`.
    const inside = [`${project}/publications`, `${project}/publications/gone`]
    for (const path of [project, ...inside, 'spaces']) await connect({ path })
    const pages = () => getAllUsers().map(({ meta }) => meta.path)
    await expect.poll(pages).toEqual(['', '', '', 'spaces'])
    await store('spaces/t', 'title = "T"')
    await connect({ path: 'spaces/t' })
    await expect.poll(pages).toContain('spaces/t')
    // as private ones were called in former years
    await store('spaces/u', '"$status" = "invisible"')
    await connect({ path: 'spaces/u' })
    await store('spaces/v', 'damaged')
    await connect({ path: 'spaces/v' })
    await connect({ path: 'chats' })
    // This page comes last and serves as a sign that the ones before have had their time. A record
    // that can't be read counts as private, just as one marked `invisible` does.
    await expect.poll(pages).toContain('chats')
    for (const path of ['spaces/u', 'spaces/v']) expect(pages()).not.toContain(path)
    await store('spaces/t', '"$status" = "private"')
    // The window stays on the page while the space turns private. The notice has to withdraw a
    // path that was told before.
    notices.emit('rightsEnded', 'spaces/t')
    await expect.poll(pages).not.toContain('spaces/t')
  })

  it('stays short however many come with long made-up pages', async () => {
    const crowd = Array.from({ length: 500 }, () => randomUUID())
    const member = addUser(randomUUID(), { token_path: ana })!
    // 500 random bytes make 1,000 letters in hex, so the crowd's paths alone come to 500,000
    // letters, more than the limit expected below. Some of them have to be left out of the list,
    // though not the member at its start nor the asking window at its end.
    for (const id of crowd) addUser(id, { path: randomBytes(500).toString('hex') })
    const { client, userID } = await connect()
    const list = await client.emitWithAck('trackUsers')
    // These people have no connection that could end, so they are taken off by hand, and before
    // the checks: a failing one would otherwise leave them to the next tests.
    for (const id of [member.id, ...crowd]) userLeft(id)
    expect(list[0]).toEqual(member)
    expect(list.at(-1)!.id).toBe(userID)
    expect(JSON.stringify(list).length).toBeLessThan(320_000)
  })

  it('leaves room on the line for all else while a crowd comes', async () => {
    const windows = await Promise.all(Array.from({ length: 20 }, () => connect()))
    await Promise.all(windows.map(({ client }) => client.emitWithAck('trackUsers')))
    const meta = { path: 'x'.repeat(500) }
    // A path of 500 letters for each of 1,000 people is about half a megabyte for each window.
    // Fewer than 100 notices after half a second means that they are handed out bit by bit.
    for (let n = 0; n < 1000; n++) notices.emit('userJoined', { id: `${n}`, meta })
    await wait(500)
    expect(windows[0]!.heard.length).toBeLessThan(100)
    for (let n = 0; n < 1000; n++) notices.emit('userLeft', `${n}`)
  })

  it('is told to nobody a thousand times', async () => {
    const { client } = await connect()
    let answers = 0
    // Asking again and again gets five answers and then none, but the connection lives on:
    // `arrival` still gets an answer to its own request afterwards.
    for (let n = 0; n < 1000; n++) client.emit('trackUsers', () => answers++)
    await expect.poll(() => answers).toBe(5)
    await arrival()
    expect(answers).toBe(5)
  })

  it('counts a connection that greets as hundreds as nobody', async () => {
    await connect()
    const { port } = server.address() as AddressInfo
    const address = `http://localhost:${port}/socket.io/?EIO=4&transport=polling`
    // The first answer of a polling connection is an open packet, the digit 0 followed by JSON.
    // Cutting off the digit leaves the JSON with the ID that later requests need.
    const { sid } = JSON.parse((await (await fetch(address)).text()).slice(1))
    // `40` is the socket.io greeting, and the sign `\x1e` parts packets within one request. A
    // connection should greet once; this one does it 300 times and isn't counted, so just the
    // ordinary window remains.
    const body = Array.from({ length: 300 }, () => '40').join('\x1e')
    await fetch(`${address}&sid=${sid}`, { method: 'POST', body })
    await expect.poll(() => getAllUsers()).toHaveLength(1)
  })

  it('tells of many changes of a page only the last', async () => {
    const watcher = await connect()
    await watcher.client.emitWithAck('trackUsers')
    // A hundred changes of the same person come in one go. The watcher gets a single notice with
    // the last page, `spaces/99`, as the ones between are out of date before they could be sent.
    for (let n = 0; n < 100; n++)
      notices.emit('userUpdated', { id: 'other', changed_data: { path: `spaces/${n}` } })
    await expect
      .poll(() => watcher.heard)
      .toEqual([['userUpdated', { id: 'other', changed_data: { path: 'spaces/99' } }]])
  })

  it('leaves everybody with a true list while others come, go on and leave', async () => {
    /** Asks once, as a page does, and keeps its list current by what it hears. */
    async function follow() {
      const { client, userID } = await connect({ path: 'spaces' })
      const list = new Map<string, Presence>()
      // The listeners are set before asking. Whoever comes or leaves between the answer and a
      // later listener would be missed, and the list would stay wrong from then on.
      client.on('userJoined', (user) => list.set(user.id, user))
      client.on('userUpdated', ({ id, changed_data }) => Object.assign(list.get(id)!.meta, changed_data))
      client.on('userLeft', (id) => list.delete(id))
      for (const user of await client.emitWithAck('trackUsers')) list.set(user.id, user)
      return { client, userID, list }
    }
    // Not awaited yet, so that the sixty followers come in the same moments as the sixty who just
    // pass through.
    const everybody = Promise.all(Array.from({ length: 60 }, follow))
    const passing = Array.from({ length: 60 }, async () => (await connect({ path: 'spaces' })).client.close())
    await Promise.all(passing)
    const [leaving, ...staying] = await everybody
    await Promise.all(staying.map(({ userID }, n) => showPage(userID, `spaces/${n}`)))
    leaving!.client.close()
    /** What each list says, and last what is true. */
    const lists = () =>
      [...staying.map(({ list }) => [...list.values()]), getAllUsers()].map((users) =>
        users.map(({ id, meta }) => `${id} ${meta.path}`).toSorted(),
      )
    // Each list is sorted and turned into text, and so is the true one. A set of size one means
    // that they agree with one another and with the server. One of the sixty followers left, so 59
    // people remain.
    await expect.poll(() => new Set(lists().map(String)).size).toBe(1)
    expect(getAllUsers()).toHaveLength(staying.length)
  })

  it('names an account only for its token', async () => {
    const watcher = await connect()
    await watcher.client.emitWithAck('trackUsers')
    const token = tokens.createAndStoreToken({ path_to_folder: ana })
    const [member, liar] = [await connect({ token, token_path: ana }), await connect({ token_path: ana })]
    liar.client.disconnect()
    // Without the token the account is left out, but the window still counts as somebody who came
    // and left. The exact order matters, since a page applies these notices one by one.
    await expect
      .poll(() => watcher.heard)
      .toEqual([
        ['userJoined', { id: member.userID, meta: { token_path: ana } }],
        ['userJoined', { id: liar.userID, meta: {} }],
        ['userLeft', liar.userID],
      ])
  })
})

it('keeps no request of a tab without web sockets waiting for long', async () => {
  const { port } = server.address() as AddressInfo
  const address = `http://localhost:${port}/socket.io/?EIO=4&transport=polling`
  const read = async (address: string) => (await fetch(address)).text()
  const { sid } = JSON.parse((await read(address)).slice(1))
  await fetch(`${address}&sid=${sid}`, { method: 'POST', body: '40' })
  // The Engine.IO packet for "no operation". The first requests bring the answer to the greeting
  // and the session; after that one must end by itself with this packet, within the ten seconds
  // allowed here.
  const nothing = '6'
  await expect.poll(() => read(`${address}&sid=${sid}`), { timeout: 10_000 }).toBe(nothing)
})

it('keeps no answers for a window that asks on and on but reads nothing', async () => {
  const { port } = server.address() as AddressInfo
  // The listener must be there before the socket is opened. It yields the server's end of the
  // connection, which the test later corks to act as a line on which nothing gets through.
  const connected = once(server, 'connection')
  const socket = new WebSocket(`ws://localhost:${port}/socket.io/?EIO=4&transport=websocket`)
  const [line] = (await connected) as [Stream]
  await once(socket, 'open')
  socket.send('40')
  await once(socket, 'message')
  const witness = await connect()
  await witness.client.emitWithAck('trackUsers')
  socket.send(`420["joinRoom",{"room":"${project}"}]`)
  await once(socket, 'message')
  // From here on what the server writes stays in the stream. The small notice leaves something
  // unsent there, and then five requests for the list come in.
  line.cork()
  tellOf(1)
  const sent = vi.spyOn(JSON, 'stringify')
  for (let n = 0; n < 5; n++) socket.send(`42${n}["trackUsers"]`)
  await wait(1000)
  // The lists are recognised by how their JSON begins. None may have been written out while the
  // line is stuck: five finished answers would lie in memory for a window that takes none.
  const lists = sent.mock.results.filter(({ value }) => String(value).startsWith('[[{"id"'))
  sent.mockRestore()
  expect(lists).toHaveLength(0)

  // nor does it get those that it waits for once it may hear them no more
  await writeFile(path.join(runtime.pathToUserContent, 'meta.txt'), 'general_password = "sesame"')
  notices.emit('rightsEnded', '.')
  // The witness shows that the new password has taken effect on presence before the line is opened
  // again.
  await expect.poll(() => witness.heard).toContainEqual(['roomClosed', { room: 'users' }])
  const answers: string[] = []
  socket.on('message', (message) => String(message).startsWith('43') && answers.push(String(message)))
  line.uncork()
  // `43` and one digit for the number of the request are cut off. The five answers do come, as
  // empty lists, because by now the window may no longer see who is here.
  await expect.poll(() => answers.map((answer) => answer.slice(3))).toEqual(Array(5).fill('[[]]'))
  socket.terminate()
})

it('tells what is short beside whatever is long, which windows read one after the other, once a round', async () => {
  const windows = await Promise.all(['ana', 'ben', 'eve'].map(() => connect()))
  for (const { client } of windows) await join(client, { room: project })
  // Notes when each window is sent to read for itself. It then has to join again, as the last
  // check does.
  const closings: number[] = []
  for (const { client } of windows) client.on('roomClosed', () => closings.push(performance.now()))
  for (let n = 0; n < 10; n++) tellOf(900_000)
  await tell(project)
  expect(windows.map(({ heard }) => heard.at(-1))).toContainEqual(['folderUpdated', project])
  await expect.poll(() => closings.length).toBe(3)
  // Three windows told at the same moment would fetch the long record together. More than half a
  // second between the first and the last shows that they get their turns apart.
  expect(closings[2]! - closings[0]!).toBeGreaterThan(500)
  expect(await join(windows[0]!.client, { room: project })).toBeGreaterThan(0)
})

it('lets a window back in that left while it waited for its turn to read: pages take a film for lost otherwise', async () => {
  const windows = await Promise.all(['ana', 'ben'].map(() => connect()))
  for (const { client } of windows) await join(client, { room: project })
  tellOf(1_500_000)
  // The first window has been told to read, while the second one still waits for its turn and has
  // heard nothing. That is the state in which it leaves and comes back.
  await expect.poll(() => windows[0]!.heard).toEqual([['roomClosed', { room: project }]])
  const { client, heard } = windows[1]!
  client.emit('leaveRoom', { room: project })
  await arrival()
  // the message comes at once, and whether it may hear is found out slowly
  vi.mocked(giveWay).mockReturnValueOnce(Promise.resolve()).mockReturnValue(wait(1000))
  // Joining takes about a second here, time enough for the closing that was due to the earlier
  // stay to arrive. It must not: the window has come in anew, and a `roomClosed` now would throw
  // it out of a room it just joined.
  expect(await join(client, { room: project })).toBeGreaterThan(0)
  // `mockReturnValue` holds for later calls as well, so the slow turn has to be undone.
  vi.mocked(giveWay).mockRestore()
  expect(heard).toEqual([])
})

it('lets others work, and whoever wrote it, while many windows hear of a long text, and then of the next change', async () => {
  const windows = await Promise.all(Array.from({ length: 120 }, () => connect()))
  for (const { client } of windows) await join(client, { room: project })
  const rounds = new Set<number>()
  let [round, sent] = [0, 0]
  const streams = Stream.prototype as Required<Pick<Stream, '_writev'>>
  const { _writev } = streams
  // A Node stream hands over several waiting pieces at once through `_writev`, so this sees the
  // long text go out to each window. It notes in which round of the event loop that was, and how
  // many windows had been served by then.
  const writing = vi.spyOn(streams, '_writev').mockImplementation(function (this: Stream, pieces, done) {
    if (pieces.some(({ chunk }) => chunk.length > 40_000)) {
      rounds.add(round)
      sent++
      // Keeps the thread busy for 5 ms for each window, as if writing were slow. Serving 120
      // windows in one go would thus block the server for 600 ms.
      for (const end = performance.now() + 5; performance.now() < end;);
    }
    return _writev.call(this, pieces, done)
  })
  const about = { path_to_folder: project, path_to_meta: `${project}/a.txt.meta.txt` }
  const changed_data = { $content: 'x'.repeat(40_000) }
  // Holds how many windows had been served when the writer got a turn again. Fewer than 60 means
  // that the writer didn't wait for even half of them.
  let sent_before: number | undefined
  void workFor(['school', 'ben'], () => {
    notices.emit('fileUpdated', project, { ...about, changed_data })
    return giveWay().then(() => (sent_before = sent))
  })
  // One round later the long text is still on its way to many windows. The second change must not
  // overtake it, which the order in `told` checks for each window.
  await nextRound()
  notices.emit('folderUpdated', project, { path_to_folder: project, changed_data: {} })
  // `nextRound` resolves in the next round of the event loop, so `round` numbers those rounds for
  // the spy above.
  for (; windows.some(({ heard }) => heard.length < 2); round++) await nextRound()
  writing.mockRestore()
  expect(rounds.size).toBeGreaterThan(3)
  expect(sent_before).toBeLessThan(60)
  const told = ['fileUpdated', 'folderUpdated'].map((name) => [name, project])
  for (const { heard } of windows) expect(heard).toEqual(told)
})

it('tells at once what a pupil changes while another one changes tiny things on and on', async () => {
  const [first, { client }] = [await connect(), await connect()]
  for (const window of [first.client, client]) await join(window, { room: project })
  // while the first one reads it, the other waits for its turn
  noteLength(project, 1_000_000)
  const titles = new Set<unknown>()
  client.on('folderUpdated', ({ changed_data }) => titles.add(changed_data.title))
  // `workFor` says on whose behalf the notice goes out. That tells the flood of one pupil from the
  // single change of another.
  const change = (person: ContentPath, title: string) =>
    workFor(['school', person], () =>
      notices.emit('folderUpdated', project, { path_to_folder: project, changed_data: { title } }),
    )
  // Two thousand tiny changes by ben in two batches, each left to arrive, so that his share is
  // used up before ana changes anything.
  for (const end of [1000, 2000]) {
    for (let n = end - 1000; n < end; n++) change('authors/ben', `${n}`)
    await arrival()
  }
  const mine = 'x'.repeat(9000)
  change(ana, mine)
  await arrival()
  expect(titles).toContain(mine)
  // The last change of ben isn't told, though it is far shorter than ana's: what counts is how
  // much came from the same person before.
  expect(titles).not.toContain('1999')
})

it('tells nobody more of each person because many people change things that many windows hear', async () => {
  const windows = await Promise.all(Array.from({ length: 101 }, () => connect()))
  for (const { client } of windows) await join(client, { room: project })
  const titles: string[] = []
  // The first letter of a title is its mark and tells whose change it was and which one.
  windows[0]!.client.on('folderUpdated', ({ changed_data }) =>
    titles.push((changed_data.title as string)[0]!),
  )
  const change = (person: string, mark: string, letters: number) =>
    workFor(['school', `authors/${person}`], () => {
      const changed_data = { title: mark.repeat(letters) }
      notices.emit('folderUpdated', project, { path_to_folder: project, changed_data })
    })
  // more than is left of what a window hears of all together
  change('sam', 'x', 45_000)
  change('kim', '1', 9000)
  await arrival()
  // 120 more people with 9,000 letters each, over a million letters together. Waiting after every
  // fourth lets them arrive in thirty small groups.
  for (let n = 0; n < 120; n++) {
    change(`p${n}`, 'x', 9000)
    if (n % 4 === 3) await arrival()
  }
  await wait(1000)
  change('sam', 'y', 45_000)
  change('kim', '2', 9000)
  await arrival()
  expect(titles).toContain('1')
  expect(titles).toContain('y')
  // Kim's first 9,000 letters were told, but the same amount again after all the others isn't.
  // That so many people take part gives no single one of them a larger share.
  expect(titles).not.toContain('2')
})

it('tells a class at once, also where somebody has more windows open than a large school', async () => {
  const { port } = server.address() as AddressInfo
  // Given the local address, since the many sockets below come from this machine and name no
  // other.
  const pupil = await connect({}, '127.0.0.1')
  for (const room of ['spaces', 'spaces/s', project]) await join(pupil.client, { room })
  async function open() {
    const socket = new WebSocket(`ws://localhost:${port}/socket.io/?EIO=4&transport=websocket`)
    await once(socket, 'open')
    socket.send('40')
    await once(socket, 'message')
    socket.send(`420["joinRoom",{"room":"${project}"}]`)
    await once(socket, 'message')
    return socket
  }
  const crowd: WebSocket[] = []
  // 43 rounds of 70 sockets make 3,010. They are opened in groups, each of which has joined the
  // room before the next begins.
  while (crowd.length < 3010) crowd.push(...(await Promise.all(Array.from({ length: 70 }, open))))
  // whatever takes turns would wait behind ever more changes
  vi.mocked(giveWay).mockReturnValue(new Promise(() => {}))
  // From here on a turn never comes, so whatever reaches the pupil now was sent without waiting
  // for one.
  for (let n = 0; n < 2; n++)
    notices.emit('folderUpdated', project, { path_to_folder: project, changed_data: {} })
  await expect.poll(() => pupil.heard).toHaveLength(2)
  vi.mocked(giveWay).mockRestore()
  const areOpen = () => crowd.filter(({ readyState }) => readyState === WebSocket.OPEN)
  // Eleven of the 3,010 are ended. The 2,999 that stay and the pupil's window make 3,000, and the
  // pupil, who came first, isn't among those who go.
  await expect.poll(areOpen).toHaveLength(2999)
  for (const socket of crowd) socket.terminate()
})

it('has whoever has a slow line read by themselves instead of waiting behind ever more news', async () => {
  const connected = once(server, 'connection')
  const { client, heard } = await connect()
  const [line] = (await connected) as [Stream]
  await join(client, { room: project })
  line.cork()
  // With the line corked, the two long changes pile up unsent. The third is just one letter long,
  // yet it is replaced by `roomClosed`: what decides is how much already waits, not the size of
  // the news.
  for (const letters of [40_000, 40_000, 1]) {
    tellOf(letters)
    await wait(1000)
  }
  line.uncork()
  const told = ['folderUpdated', project]
  await expect.poll(() => heard).toEqual([told, told, ['roomClosed', { room: project }]])
})

/**
 * JSON for a list of empty objects, such as `[{},{}]` for 2.
 */
const things = (count: number) => `[${Array.from({ length: count }, () => '{}').join()}]`

it.each<[string, (socket: WebSocket) => unknown]>([
  ['thousands of empty things', (socket) => socket.send(`420["trackUsers",${things(3000)}]`)],
  ['a long message', (socket) => socket.send(`420["${'x'.repeat(90_000)}"]`)],
  ['a file', (socket) => socket.send(Buffer.alloc(9000))],
  ['thousands of signs in a moment', (socket) => Array.from({ length: 5000 }, () => socket.send('3'))],
  ['thousands of answers to nothing', (socket) => Array.from({ length: 5000 }, () => socket.pong())],
  [
    'thousands of messages in a moment',
    (socket) => Array.from({ length: 5000 }, () => socket.send('42[""]')),
  ],
  [
    'a message in thousands of crumbs',
    (socket) => Array.from({ length: 5000 }, () => socket.send('4', { fin: false })),
  ],
  [
    'a message letter by letter',
    async (socket) => {
      // Writes to the stream beneath the web socket, which would otherwise send whole messages.
      // The header announces a text of 4,096 bytes, but at most 4,000 follow, one in each round,
      // so the message is never complete and the server has to give up before its end.
      const { _socket: stream } = socket as unknown as { _socket: Duplex }
      stream.write(Buffer.from([0x81, 0xfe, 0x10, 0, 0, 0, 0, 0]))
      for (let n = 0; n < 4000 && stream.writable; n++) {
        stream.write('a')
        await nextRound()
      }
    },
  ],
])('listens to no window that sends %s', async (_what, send) => {
  const { port } = server.address() as AddressInfo
  const socket = new WebSocket(`ws://localhost:${port}/socket.io/?EIO=4&transport=websocket`)
  const heard: string[] = []
  socket.on('open', () => socket.send('40'))
  socket.on('message', (message) => {
    heard.push(String(message))
    // The trouble starts once the session has come, so it isn't a failed greeting that ends the
    // connection.
    if (!String(message).startsWith('42["session"')) return
    // files follow a message that tells of them
    socket.send('452-["joinRoom"]')
    send(socket)
  })
  await once(socket, 'close')
  // The session is still the last thing heard: the window is closed without an answer to anything
  // it sent.
  expect(heard.at(-1)).toContain('session')
})

it.each([
  ['files', 'b'],
  ['messages', '4'],
])('takes no request apart in which thousands of %s come', async (_what, tiny) => {
  const { port } = server.address() as AddressInfo
  const address = `http://localhost:${port}/socket.io/?EIO=4&transport=polling`
  const { sid } = JSON.parse((await (await fetch(address)).text()).slice(1))
  const send = (packet: string, times: number) =>
    fetch(`${address}&sid=${sid}`, { method: 'POST', body: Array(times).fill(packet).join('\x1e') })
  // Ninety small packets in one request are fine, so it isn't several packets as such that are
  // turned down.
  expect((await send('3', 90)).status).toBe(200)
  // a proxy would take a server that only hangs up for broken
  expect((await send('3'.repeat(9_000_000), 1)).status).toBe(400)
  // A `b` begins a file and a `4` a message. Two thousand of either are refused with an answer,
  // not by cutting the connection.
  expect((await send(tiny, 2000)).status).toBe(503)
})

it('ends a window before its long messages fill the memory while they wait for their turn', async () => {
  const { port } = server.address() as AddressInfo
  const address = `http://localhost:${port}/socket.io/?EIO=4&transport=polling`
  const { sid } = JSON.parse((await (await fetch(address)).text()).slice(1))
  const turn = Promise.withResolvers<void>()
  // The first turn is held back until the test lets it go, so the messages that follow have to
  // wait behind it.
  vi.mocked(giveWay).mockReturnValueOnce(turn.promise)
  const send = () => fetch(`${address}&sid=${sid}`, { method: 'POST', body: `4${'x'.repeat(9000)}` })
  let taken = 0
  // Goes on until a request is refused or fails, and gives up at 1,000. Fewer than 300 taken, at
  // some 9,000 letters each, keeps what waits below about 2.7 million letters.
  while (taken < 1000 && (await send().catch(() => undefined))?.ok) taken++
  turn.resolve()
  expect(taken).toBeLessThan(300)
})

it('answers a window only once whether it may go on to a web socket', async () => {
  const { port } = server.address() as AddressInfo
  const address = `localhost:${port}/socket.io/?EIO=4&transport=`
  const { sid } = JSON.parse((await (await fetch(`http://${address}polling`)).text()).slice(1))
  const socket = new WebSocket(`ws://${address}websocket&sid=${sid}`)
  let answers = 0
  socket.on('message', () => answers++)
  // `2probe` is what a client sends once before it moves from polling to this socket. Sent 5,000
  // times, it gets fewer than five answers and the socket is closed.
  socket.on('open', () => Array.from({ length: 5000 }, () => socket.send('2probe')))
  await once(socket, 'close')
  expect(answers).toBeLessThan(5)
})

it('sends a school who is here in few bytes', async () => {
  const { port } = server.address() as AddressInfo
  const socket = new WebSocket(`ws://localhost:${port}/socket.io/?EIO=4&transport=websocket`)
  const ids = Array.from({ length: 500 }, () => randomUUID())
  const list = await new Promise<string>((resolve) => {
    socket.on('open', () => socket.send('40'))
    socket.on('message', (message) => {
      if (String(message).startsWith('430')) resolve(String(message))
      if (!String(message).startsWith('42["session"')) return
      // Each person has a `user_agent` of 120 letters. With fewer than 100 bytes for each in the
      // end, 36 of them for the ID, that can't be part of what is sent as it stands.
      for (const id of ids) addUser(id, { user_agent: 'Mozilla/5.0 '.repeat(10), path: 'spaces/class' })
      socket.send('420["trackUsers"]')
    })
  })
  socket.terminate()
  ids.forEach(userLeft)
  expect(list).toContain(ids.at(-1))
  expect(list.length / ids.length).toBeLessThan(100)
})

it('packs nothing for those who hear by requests', async () => {
  const { port } = server.address() as AddressInfo
  const address = `http://localhost:${port}/socket.io/?EIO=4&transport=polling`
  const { sid } = JSON.parse((await (await fetch(address)).text()).slice(1))
  const ids = Array.from({ length: 500 }, () => randomUUID())
  for (const id of ids) addUser(id, { path: 'spaces/class' })
  for (const body of ['40', '420["trackUsers"]'])
    await fetch(`${address}&sid=${sid}`, { method: 'POST', body })
  let [text, packed] = ['', '' as string | null]
  // The first answers may bring the greeting and the session instead, so it reads on until the
  // list comes and keeps the header of that very answer.
  while (!text.includes('430[')) {
    const answer = await fetch(`${address}&sid=${sid}`)
    // `fetch` offers to take compressed answers, so a missing header means that the server chose
    // not to pack this one.
    packed = answer.headers.get('content-encoding')
    text = await answer.text()
  }
  ids.forEach(userLeft)
  expect(text).toContain(ids.at(-1))
  expect(packed).toBeNull()
})

it('tells a window who is here beside hundreds that ask at its address and read nothing', async () => {
  const { port } = server.address() as AddressInfo
  const address = `http://localhost:${port}/socket.io/?EIO=4&transport=polling`
  const ask = async () => {
    const { sid } = JSON.parse((await (await fetch(address)).text()).slice(1))
    await fetch(`${address}&sid=${sid}`, { method: 'POST', body: '40' })
    // Fetches what the greeting brought. The list asked for next is never fetched, so 200 answers
    // are left lying at the server.
    await (await fetch(`${address}&sid=${sid}`)).text()
    await fetch(`${address}&sid=${sid}`, { method: 'POST', body: '420["trackUsers"]' })
  }
  await Promise.all(Array.from({ length: 200 }, ask))
  const { client } = await connect({}, '127.0.0.1')
  // The 200 and the window itself. It has five seconds to get the list, although the others at its
  // address have asked before it.
  expect(await client.timeout(5000).emitWithAck('trackUsers')).toHaveLength(201)
})

it('lets nobody wait for a household that asks for thousands of rooms', async () => {
  runtime.settings.protocol = 'http'
  const windows = await Promise.all(Array.from({ length: 10 }, () => connect()))
  const { client } = await connect({}, '203.0.113.2')
  let answered = 0
  // Each request names a room of its own, so no answer can serve for another one. They are spread
  // over ten windows of one address.
  const all = Array.from({ length: 9000 }, async (_, n) => {
    await join(windows[n % 10]!.client, { room: `spaces/none-${n}/projects/p` })
    answered++
  })
  // As soon as the first is answered the server is at work on the rest, and then the other
  // household asks. It must be served before half of the 9,000 are done, so addresses take turns
  // rather than stand in one line.
  await Promise.race(all)
  await join(client, { room: 'spaces/s' })
  const answered_before = answered
  await Promise.all(all)
  expect(answered_before).toBeLessThan(all.length / 2)
})

it.each(['websocket', 'polling'])('lets others work between two messages by %s', async (transport) => {
  const { client } = await connect({}, undefined, transport)
  // The real function is kept before it is replaced, as the spy needs it to do the parsing.
  const { parse } = JSON
  let [turn, is_heard] = [0, false]
  const taken_in = new Set<number>()
  // Notes in which turn each `leaveRoom` is read. Messages taken in together would share a turn
  // and count once in the set.
  const reading = vi.spyOn(JSON, 'parse').mockImplementation((text, revive) => {
    if (String(text).includes('leaveRoom')) taken_in.add(turn)
    return parse(text, revive)
  })
  for (let n = 0; n < 100; n++) client.emit('leaveRoom', { room: project })
  const heard = join(client, { room: project }).then(() => (is_heard = true))
  // Plays the part of the other work: it asks for turn after turn until the last message is
  // answered. More than 90 different turns for 100 messages means that it got in between nearly
  // all of them.
  for (; !is_heard; turn++) await giveWay()
  await heard
  reading.mockRestore()
  expect(taken_in.size).toBeGreaterThan(90)
})
