import { randomUUID } from 'node:crypto'
import type { Server as WebServer } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { Server, type DefaultEventsMap, type Socket } from 'socket.io'
import type {
  ClientToServerEvents,
  Presence,
  PresenceNotices,
  RoomNotices,
  ServerToClientEvents,
} from '#common/notices.ts'
import { isAccount, isWithin, parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { inBackground } from '../log/background.ts'
import { dev } from '../log/dev-log.ts'
import { notices } from '../notices.ts'
import { whoMayOpen } from '../rights/allow.ts'
import { allowance } from '../rights/allowance.ts'
import { credentialsOf, personOf, type Credentials } from '../rights/credentials.ts'
import { hasGeneralPassword, hasInstancePassword } from '../rights/instance-passwords.ts'
import { lineOf } from '../rights/line-up.ts'
import { asHeard, visibleTo } from '../rights/shown.ts'
import { underWay } from '../rights/under-way.ts'
import { limited, lineNow, takeTurns, workFor } from '../store/disk/queues.ts'
import { giveWay, sideBySide } from '../store/disk/slices.ts'
import { getPathToType } from '../store/paths.ts'
import { binName } from '../store/schema.ts'
import { onEndedRights } from './changed-rights.ts'
import { lastChangeOf, noteChange } from './last-changes.ts'
import { endLine, lookAfterLines, socketOf, unsentOn } from './lines.ts'
import { createSession, isSession, sessionOfWindow } from './sessions.ts'
import { lastTold, remember } from './task-notices.ts'
import * as users from './users.ts'
import { admitOneWindow, line_options } from './window-lines.ts'

interface Known {
  sessionID: string
  userID: string
  /** What the window showed last: the password of the instance when it connected, its login with each room. */
  credentials: Credentials
  /** Those that it is in, or waits to be let in. */
  rooms: Set<Room>
  /** How many sweeps have found it with answers that it hadn't read. */
  behind: number
  /** How much had happened among those who are here when it got the list of them. */
  knows: number
}

/** Of thousands of windows, each may be in hundreds: the name is kept once for all. */
interface Room {
  name: string
  /** Whether each is let in. */
  windows: Map<Window, boolean>
  /** How often it is being found out now who may still hear it. */
  doubts: number
  /** Bytes of what was last read there, or of a longer change since. */
  length: number
  /** Those that missed a change, until they read what is there. */
  outdated: Set<Window>
}

type Hub = Server<ClientToServerEvents, ServerToClientEvents, DefaultEventsMap, Known>
type Window = Socket<ClientToServerEvents, ServerToClientEvents, DefaultEventsMap, Known>

const passed_on = [
  'folderCreated',
  'folderUpdated',
  'folderRemoved',
  'fileCreated',
  'fileUpdated',
  'fileRemoved',
  'filesRemoved',
  'taskStatus',
  'taskEnded',
] as const satisfies (keyof RoomNotices)[]

const rooms_of_a_window = 1000
/** Everybody gets those of all others. */
const longest_user_agent = 200
/** Who is in it hears of all who are here. */
const users_room = 'users'

/** Every room that somebody is in, or waits for. */
const rooms = new Map<string, Room>()

export function init(server: WebServer) {
  const hub: Hub = new Server(server, {
    serveClient: false,
    ...line_options,
  })
  hub.use((socket, next) => {
    greet(socket)
    next()
  })
  lookAfterLines(hub.engine)
  hub.engine.on('connection', admitOneWindow)
  hub.on('connection', (socket) => workFor([socket.data.credentials.from], () => welcome(socket)))
  passOnNotices(hub)
  passOnPresence(hub)
  const sweeping = setInterval(() => sweep(hub), 5000).unref()
  // or it would take those of the next one for gone
  server.once('close', () => clearInterval(sweeping))
  dev.log('Sockets module initialized')
}

function greet(socket: Window) {
  dev.logsockets('initSessionID')
  const credentials = credentialsOf(socket.handshake.auth, socket.request)
  let { sessionID = '' } = credentials
  if (!isSession(sessionID)) {
    dev.logverbose('session not found/does not exists, creating new one')
    sessionID = credentials.sessionID = createSession()
  }
  Object.assign(socket.data, {
    sessionID,
    userID: randomUUID(),
    credentials,
    rooms: new Set(),
    behind: 0,
    knows: Infinity,
  } satisfies Known)
}

function welcome(socket: Window) {
  const { sessionID, userID, credentials } = socket.data
  dev.logsockets(`RECEIVED CONNECTION with sessionID: ${sessionID}`)

  socket.use(([name], next) => mayAsk(socket, name) && workFor(lineOf(credentials, socket.id), next))
  socket.on('joinRoom', (request, joined) =>
    inBackground(
      'joining a room',
      answer(socket, () => join(socket, request), joined),
    ),
  )
  socket.on('leaveRoom', (request) => leave(socket, roomOf(request)))
  socket.on('trackUsers', (told) =>
    inBackground(
      'joining the users',
      answer(socket, () => workFor([users_room, credentials.from], () => trackUsers(socket)), told),
    ),
  )
  socket.on('leaveUsers', () => leave(socket, users_room))
  // whoever reads by requests is between two of them most of the time
  socket.conn.on('drain', () => (socket.data.behind = 0))
  socket.on('disconnect', () => {
    for (const { name } of socket.data.rooms) leave(socket, name)
    sessionOfWindow.delete(userID)
    workFor([credentials.from], () => tellLeft(userID))
  })

  sessionOfWindow.set(userID, sessionID)
  const { headers, auth } = socket.handshake
  const user_agent = headers['user-agent']?.slice(0, longest_user_agent)
  const { path } = auth
  // it may hold anything besides, for as long as the window is open
  socket.handshake.auth = {}
  const token_path = personOf(credentials)
  const user = users.addUser(userID, { user_agent, ...(token_path && { token_path }) })
  if (user) notices.emit('userJoined', user)
  if (path) inBackground('telling a page', users.showPage(userID, path))
  socket.emit('session', { sessionID, userID })
}

/** A window asks once who is here, which is a long list, and hardly ever shows another login: all its rooms are judged anew. */
const rare_ones = allowance({ free: 5, pause: 5000 })

const mayAsk = ({ id }: Window, name: unknown) =>
  (name !== 'trackUsers' && name !== 'login') || rare_ones.take(`${id} ${name}`)

/**
 * Messages that wait for their answer, up to twenty kilobytes each: a school that comes back sends fewer at once. Those of
 * windows that have gone count, too, so nobody has more by opening others.
 */
const unanswered = underWay(10_000, 30)

/** Tells whoever asked what came of it. A message may hold anything in the place of who takes the answer. */
async function answer<Result>(socket: Window, find: () => Promise<Result>, take?: (result: Result) => void) {
  const { credentials } = socket.data
  const whose = [credentials.from, personOf(credentials) ?? `visitors at ${credentials.from}`] as const
  // it comes back by itself, and asks anew
  if (unanswered.isTooMuch(whose)) return void socket.conn.close()
  const result = await unanswered.count(whose, find())
  if (typeof take === 'function') take(result)
}

/** The room that a message names; a message may hold anything at all. */
function roomOf(request: unknown): string {
  const room = (request as { room?: unknown } | null | undefined)?.room
  return typeof room === 'string' ? room : ''
}

/** Resolves with when the room last changed once the window is let in, and with `false` when it may not hear it. */
async function join(socket: Window, request: unknown): Promise<number | false | null> {
  const name = roomOf(request)
  const { credentials } = socket.data
  // to a refusal, pages that can read the folder answer by asking again
  if (!name || name.length > 1000 || socket.data.rooms.size >= rooms_of_a_window) return null
  const { token, token_path } = credentialsOf(request, socket.request)
  const shows_another = token && credentials.token && token !== credentials.token
  if (shows_another && !mayAsk(socket, 'login')) return null
  if (token) Object.assign(credentials, { token, token_path })
  // what only the former login opened would stay open when that one ends
  if (shows_another) inBackground('closing rooms', closeRooms(ROOT, [socket]))
  if (!(await enter(socket, name))) return false
  const told = lastTold(name)
  if (told?.name === 'taskStatus') socket.emit('taskStatus', told.notice)
  if (told?.name === 'taskEnded') socket.emit('taskEnded', told.notice)
  return lastChangeOf(name)
}

/** Lets a window into a room, unless it may not hear of it or has left meanwhile. */
async function enter(socket: Window, name: string): Promise<boolean> {
  const room = rooms.get(name) ?? { name, windows: new Map(), doubts: 0, length: 0, outdated: new Set() }
  rooms.set(name, room)
  if (!room.windows.has(socket)) room.windows.set(socket, false)
  const { rooms: own, credentials } = socket.data
  own.add(room)
  if (!(await mayListen(name, credentials))) leave(socket, name)
  if (!own.has(room)) return false
  dev.logrooms(`ROOMS — socket ${socket.id} is joining ${name}`)
  room.windows.set(socket, true)
  return true
}

let next_look: Promise<void> | undefined
/** One timer for all who wait, of whom there may be thousands. */
const nextLook = () => (next_look ??= wait(50).finally(() => (next_look = undefined)))

async function trackUsers(socket: Window): Promise<Presence[]> {
  if (!(await enter(socket, users_room))) return []
  const isBehind = () => socket.connected && !socket.conn.transport.writable
  do {
    // its list is long, and would wait in the memory with what came before
    while (isBehind()) await nextLook()
    await giveWay()
  } while (isBehind())
  // it may have left, or been shut out, meanwhile
  if (!rooms.get(users_room)?.windows.get(socket)) return []
  socket.data.knows = happened
  // no page shows who uses which browser, and the lists of a school that comes back share one line
  return users.getAllUsers().map(({ id, meta: { token_path, path } }) => ({ id, meta: { token_path, path } }))
}

function leave(socket: Window, name: string) {
  const room = rooms.get(name)
  if (!room?.windows.delete(socket)) return
  dev.logrooms(`ROOMS — socket ${socket.data.sessionID} is leaving ${name}`)
  socket.data.rooms.delete(room)
  room.outdated.delete(socket)
  if (room.windows.size === 0) rooms.delete(name)
}

function close(socket: Window, room: string) {
  leave(socket, room)
  socket.emit('roomClosed', { room })
}

/** Whoever may read a folder or a list through the API may hear of its changes. */
async function whoMayListen(room: string): Promise<(person: ContentPath | undefined) => boolean> {
  try {
    // what was removed is told to nobody
    if (room.split('/').includes(binName())) return () => false
    if (room === users_room) return () => true
    // Of a task from before a restart nobody will ever hear again.
    if (room.startsWith('task_')) return () => lastTold(room) !== undefined
    const names_folder = room === ROOT || room.split('/').length % 2 === 0
    if (names_folder) return await whoMayOpen({ path_to_folder: room })
    // a list without folders may have no directory yet
    getPathToType(room)
    return await whoMayOpen({ path_to_folder: parentPath(room), path_to_type: room })
  } catch (error) {
    dev.logverbose(`No room ${room}:`, error)
    return () => false
  }
}

async function mayListen(room: string, credentials: Credentials): Promise<boolean> {
  await giveWay()
  return (await isLetIn(credentials)) && (await whoMayListen(room))(personOf(credentials))
}

const isLetIn = (credentials: Credentials) => hasInstancePassword(credentials).catch(() => false)

/** Bytes that a window is told at once, and in each second. Behind more, a class would hear of all else seconds later. */
const most_told = 50_000
const news = allowance({ free: most_told, pause: 1000 / most_told })

/** Whoever has a slow line may still be busy with what came before. */
const waitsFor = ({ conn }: Window) => unsentOn(conn) + (socketOf(conn)?.bufferedAmount ?? 0)

/** Bytes that everybody hears of each person besides, or somebody's thousand tiny changes would hide those of all others. */
const little = allowance({ free: 10_000, pause: 1 })
/** Visitors count together: each could have a thousand connections. */
function author() {
  const [household, person = ''] = lineNow()
  return isAccount(person) ? person : household
}

/** Bytes a millisecond: half of what a school's line brings. */
const reading_pace = 3000

/**
 * Has a window read what is in a room. If a whole class did so at once, nobody else would open anything: people take turns,
 * and each window reads once for all that changed until then.
 */
async function haveRead(socket: Window, room: Room) {
  if (room.outdated.has(socket)) return
  room.outdated.add(socket)
  const read = async () => {
    // it may have left meanwhile
    if (!room.outdated.has(socket)) return
    close(socket, room.name)
    await wait(room.length / reading_pace)
  }
  await workFor(lineOf(socket.data.credentials, socket.id), () => takeTurns(`reading ${room.name}`, read))
}

/** To be told of each answer that pages read before they follow a room. */
export function noteLength(name: string, bytes: number) {
  const room = rooms.get(name)
  if (room) room.length = bytes
}

function passOnNotices(hub: Hub) {
  for (const name of passed_on) {
    notices.on(name, (room: string, notice: RoomNotices[typeof name]) => {
      noteChange(room)
      if (name === 'taskStatus' || name === 'taskEnded') remember(room, { name, notice } as never)
      // whoever may still hear joins again and reads what is there: somebody in thousands of rooms would have it for seconds
      // who still waits to be let in learns then that something happened, and would take a film for lost if shut out
      if (rooms.get(room)?.doubts) for (const socket of windowsIn(room)) close(socket, room)
      else tell(hub, room, name, notice)
    })
  }
  // some may have stayed in the rooms of a former one
  notices.on('folderArrives', (path_to_folder) => inBackground('closing rooms', closeRooms(path_to_folder)))
  onEndedRights('closing rooms', closeRooms)
  onEndedRights('hiding pages', users.hidePages)
  notices.on('loginsEnded', () => {
    const hasEnded = ({ data: { credentials } }: Window) => credentials.token && !personOf(credentials)
    const windows = [...hub.sockets.sockets.values()].filter(hasEnded)
    // they go on as visitors
    for (const { data } of windows) delete data.credentials.token
    inBackground('closing rooms', closeRooms(ROOT, windows))
  })
}

/** Bytes a millisecond, to all windows together. */
const presence_pace = 1000
const inItsTurn = limited(1)

/** Counts who came, went on to another page, or left. */
let happened = 0

/**
 * What happens to a window is told in its household's turn, and only to those whose list is older. So a school that comes
 * back hears little but its lists, and nobody hears of thousands that come and go. It is told slowly: whoever came and went
 * on and on would fill a school's line, and all else that its windows hear would come too late.
 */
function passOnPresence(hub: Hub) {
  /** Those whose list is older than `since` hear of it with the arrival, which is still to be told. */
  const news = new Map<string, { notice: unknown; since: number; until: number }>()
  for (const name of ['userJoined', 'userUpdated', 'userLeft'] as const)
    notices.on(name, (notice: PresenceNotices[typeof name]) => {
      const id = typeof notice === 'string' ? notice : notice.id
      const [key, arrival] = [`${name} ${id}`, `userJoined ${id}`]
      const tellLast = async () => {
        await giveWay()
        const last = news.get(key)
        if (!last || !news.delete(key)) return
        const { notice, since, until } = last
        const concerns = ({ data: { knows } }: Window) => since <= knows && knows < until
        const windows = windowsIn(users_room).filter(concerns)
        tellAll(hub, windows, name, notice)
        const pause = (windows.length * JSON.stringify(notice).length) / presence_pace
        if (pause > 1) await wait(pause)
      }
      const tell = () => inItsTurn(tellLast)
      if (!news.has(key)) inBackground('telling who is here', workFor([users_room, lineNow()[0]], tell))
      news.set(key, { notice, since: news.get(arrival)?.until ?? 0, until: ++happened })
      if (name === 'userLeft') for (const past of [arrival, `userUpdated ${id}`]) news.delete(past)
    })
}

/**
 * Windows of one household in one room, as many as a large school has open: to tell ten thousand takes a tenth of a second, in
 * which nobody else is heard.
 */
const crowd = 3000

/** Pages that people use have read more than others, and whoever ends comes back and reads everything. */
function endCrowds(room: string) {
  for (const windows of Map.groupBy(windowsIn(room), ({ data }) => data.credentials.from).values())
    if (windows.length > crowd)
      for (const { conn } of windows.toSorted((one, other) => useOf(other) - useOf(one)).slice(crowd))
        endLine(conn)
}

/** What is for somebody alone reaches their own windows; others hear of the rest. */
function tell(hub: Hub, path: string, name: keyof RoomNotices, notice: RoomNotices[typeof name]) {
  const room = rooms.get(path)
  if (!room) return
  // hardly any room has so many, and each notice comes here
  if (room.windows.size > crowd) endCrowds(path)
  const for_all = visibleTo({}, asHeard(path, notice))
  const isOwn = ({ data }: Window) => for_all !== notice && personOf(data.credentials) === path
  const length = Buffer.byteLength(JSON.stringify(notice))
  const is_little = little.take(author(), length)
  const {
    own = [],
    others = [],
    late = [],
  } = Object.groupBy(windowsIn(path), (socket) => {
    if (waitsFor(socket) > most_told || !(is_little || news.take(socket.id, length))) return 'late'
    return isOwn(socket) ? 'own' : 'others'
  })
  tellAll(hub, own, name, notice)
  tellAll(hub, others, name, for_all)
  if (late.length > 0) room.length = Math.max(room.length, length)
  for (const socket of late) inBackground('having a room read', haveRead(socket, room))
}

/** Bytes that came and went. */
const useOf = ({ request }: Window) => request.socket.bytesRead + request.socket.bytesWritten

const windowsIn = (room: string): Window[] =>
  [...(rooms.get(room)?.windows ?? [])].flatMap(([socket, is_in]) => (is_in ? [socket] : []))

function tellAll(hub: Hub, windows: Window[], name: keyof (RoomNotices & PresenceNotices), notice: unknown) {
  // what is sent to nobody would reach everybody
  if (windows.length > 0) hub.to(windows.map(({ id }) => id)).emit(name, notice as never)
}

/** Takes everybody, or some windows, out of the rooms of a folder, and of those in it, that they may no longer hear. */
async function closeRooms(path_to_folder: ContentPath, windows?: Window[]) {
  const theirs = new Set(windows?.flatMap(({ data }) => [...data.rooms]) ?? rooms.values())
  const judged_anew = [...theirs].filter(
    ({ name }) => path_to_folder === ROOT || isWithin(name, path_to_folder),
  )
  const in_doubt = windows ? [] : judged_anew
  for (const room of in_doubt) room.doubts++
  // where none is asked for, each window may name another one
  const has_password = await hasGeneralPassword().catch(() => true)
  /** Of a thousand windows, most are the same people's. */
  const let_in = new Map<string, Promise<boolean>>()
  function knowsPassword(credentials: Credentials) {
    const key = JSON.stringify([personOf(credentials), credentials.general_password])
    const known = let_in.get(key) ?? isLetIn(credentials)
    let_in.set(key, known)
    return known
  }
  let [work, turn] = [0, Promise.resolve()]
  async function judge({ name, windows: listeners }: Room) {
    // to let others through before each person would have everybody in doubt for seconds
    work += 25 + (windows?.length ?? listeners.size)
    if (work > 500) [work, turn] = [0, giveWay()]
    await turn
    const mayListen = await whoMayListen(name)
    for (const socket of windows ?? listeners.keys()) {
      if (!listeners.has(socket)) continue
      const { credentials } = socket.data
      if (!mayListen(personOf(credentials)) || (has_password && !(await knowsPassword(credentials))))
        close(socket, name)
    }
  }
  try {
    // one after the other, they would wait for each other's long records
    await sideBySide(judged_anew, judge, 100)
  } finally {
    for (const room of in_doubt) room.doubts--
  }
}

const longest_behind = 6

/**
 * Forgets those whose window is gone without a word. Who asks on and on but reads no answers would make each notice dearer for
 * all others.
 */
function sweep(hub: Hub) {
  for (const { conn, data } of hub.sockets.sockets.values())
    if (conn.transport.writable) data.behind = 0
    else if (++data.behind > longest_behind) conn.close(true)
  const connected = new Set([...hub.sockets.sockets.values()].map((socket) => socket.data.userID))
  for (const id of users.allIds()) if (!connected.has(id)) tellLeft(id)
}

function tellLeft(userID: string) {
  if (users.userLeft(userID)) notices.emit('userLeft', userID)
}
