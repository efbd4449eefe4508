import { randomUUID } from 'node:crypto'
import type { IncomingMessage, Server } from 'node:http'
import { Duplex } from 'node:stream'
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises'
import ShareDB from 'sharedb'
import { WebSocketServer, type WebSocket } from 'ws'
import { CodedError } from '#common/errors.ts'
import { isWithin, ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import {
  closings,
  fileOfSharedText,
  heard_query,
  isPiece,
  longest_body,
  relay_path,
  relay_query,
  shared_texts,
  sharedTextId,
  store_now,
} from '#common/shared-texts.ts'
import { inBackground } from '../log/background.ts'
import { dev } from '../log/dev-log.ts'
import { notices } from '../notices.ts'
import { callerOf, personOf, type Credentials } from '../rights/credentials.ts'
import { lineOf } from '../rights/line-up.ts'
import { limited, workFor, type Line } from '../store/disk/queues.ts'
import { giveWay } from '../store/disk/slices.ts'
import { whereIs } from '../store/folder.ts'
import { isRecord, readJSON } from '../store/transfer/json.ts'
import { isForeign } from '../store/transfer/network.ts'
import { room_of_a_piece, unread } from '../store/transfer/unread.ts'
import { onEndedRights } from './changed-rights.ts'
import { longest_message, most_fragments, most_messages, passOn, SocketOfFewSigns } from './lines.ts'
import { onPolledSocket, type Arrivals } from './polled-sockets.ts'
import { refusalFor, storedText, try_again_later } from './text-admission.ts'
import { placeOfLog, TextLog } from './text-log.ts'
import { lengthOf, piecesOf, TextStore, type } from './text-store.ts'

interface Writer {
  /** For the log. */
  id: string
  socket: WebSocket
  isAlive: boolean
  /** What its messages travel through. A long one keeps the answer to a ping waiting, but its bytes arrive. */
  stream: Arrivals
  received: number
  /** Bytes that came and weren't taken yet. */
  untaken: number
  /** Bytes of what others wrote that wait to be passed on to it. */
  untold: () => number
  /** Its messages that wait for their turn, and the one that has it. */
  messages: Buffer[]
  /** Until they are taken. */
  taking?: Promise<void>
  /** The one document that the connection is about. */
  _path_to_edited_doc: string
  credentials: Credentials
  /** Whose messages wait for each other. */
  line: Line
  /** How many letters the relay goes through to take a change of some pieces on top of a version. */
  lettersOf: (version: unknown, pieces: number) => number
  /** From when they are let in until their connection is to end: nothing else that they send counts. */
  is_in: boolean
  /** Somebody waits until the text is stored. */
  storing?: PromiseWithResolvers<void>
}

ShareDB.logger.setMethods({ info: dev.logverbose, warn: dev.logverbose, error: dev.error })

/** Nobody waits longer for a writer whose line is slow or away. */
const time_to_store = 2000

const sweeping = 5000

/** Everybody who writes a text now, or waits to be let in. */
const writers = new Set<Writer>()

/** Everybody who writes in a file, or in what a folder or a list holds. */
function* writersAt(path: ContentPath) {
  for (const writer of writers) {
    const edited = fileOfSharedText(writer._path_to_edited_doc)
    if (path === ROOT || (edited !== undefined && isWithin(edited, path))) yield writer
  }
}

/** Has the texts in a place stored as they stand. To be awaited before anything takes them from their writers. */
export async function storeOpenTexts(path: ContentPath) {
  const asked = [...writersAt(path)].filter(({ is_in }) => is_in)
  for (const writer of asked) {
    if (!writer.storing) writer.socket.send(JSON.stringify({ a: store_now }))
    writer.storing ??= Promise.withResolvers()
  }
  const stored = Promise.all(asked.map(({ storing }) => storing!.promise))
  await Promise.race([stored, wait(time_to_store, undefined, { ref: false })])
}

function noteAnswer(writer: Writer) {
  writer.storing?.resolve()
  writer.storing = undefined
}

/**
 * Passes what somebody types on to everybody who edits the same text. It stores no text: each editor saves its own
 * through the API, a moment after its writer rests. Who keeps the words, then:
 * - The line is away: the page. When it is back, it sends them on top of what the others wrote meanwhile, since the
 *   relay keeps each text's changes on the disk for longer than a holiday.
 * - The server is killed: the page. Only a power cut, or a file that somebody changed past the relay, makes the text
 *   begin anew from what is stored; the pages then merge theirs with it, paragraph by paragraph.
 * - The text moves with its folder: the page. The document has a new address, and its writers go on there.
 * - A right ends, or the text is removed: the file. The writers store the text just before (`storeOpenTexts`); who had
 *   no line keeps their words on the screen, to copy them.
 * - A login ends: the page, until the same person has logged in again; where everybody may write, they go on as a
 *   visitor.
 */
export function serverRTC(server: Server) {
  dev.log('init')
  const log = new TextLog(placeOfLog())
  const texts = new TextStore(log)
  const relay = new ShareDB({ db: texts })
  relay.use('receive', admitOwnDocument)
  relay.use('submit', ({ op }, next) => {
    const pieces = piecesOf('op' in op ? op.op : 'create' in op && op.create?.data)
    next(pieces.every(isPiece) ? undefined : new CodedError('not_allowed', 'No editor makes such a change'))
  })
  relay.use('commit', ({ agent, snapshot, op }, next) => {
    // a change that fits each of many pieces is repeated for each
    const [text, change] = [snapshot?.data, 'op' in op && op.op]
    if (lengthOf(text, longest_body) + lengthOf(change, longest_message) < Infinity) return next()
    agent.custom.end(closings.too_long)
    next(new CodedError('text_too_long', 'The text would be too long to be saved'))
  })

  const sockets = new WebSocketServer({
    noServer: true,
    maxPayload: longest_message,
    maxFragments: most_fragments,
    WebSocket: SocketOfFewSigns,
  })
  dev.log('ws init')

  server.on('upgrade', (request, stream, head) => {
    // nobody else listens until a socket was made of it, and one reset connection would end the process
    stream.on('error', (error) => dev.logverbose('sharewss: a connection broke off:', error))
    if (request.url?.split('?')[0] !== relay_path) return
    if (isForeign(request)) return void stream.destroy()
    // browsers add no headers to a web socket, so what they send as one elsewhere is named as its protocol
    const { 'sec-websocket-protocol': named = '' } = request.headers
    request.headers.authorization = Buffer.from(named, 'base64url').toString()
    const id = documentOf(request.url)
    sockets.handleUpgrade(request, stream, head, (socket) =>
      inBackground('shared text', open(socket, request, id)),
    )
  })

  onPolledSocket(
    server,
    (request) => refusalFor(documentOf(request.url!), callerOf(request)),
    (socket, request, arrivals) =>
      inBackground('shared text', open(socket, request, documentOf(request.url!), arrivals)),
  )

  /** The upgrade is answered before the check: the hub ends those that wait. Until then nothing is read. */
  async function open(
    socket: WebSocket,
    request: IncomingMessage,
    id: string,
    stream: Arrivals = request.socket,
  ) {
    socket.pause()
    const credentials = callerOf(request)
    const household = credentials.from
    const writer_id = randomUUID()
    const writer: Writer = {
      id: writer_id,
      socket,
      isAlive: true,
      stream,
      received: 0,
      untaken: 0,
      untold: () => 0,
      messages: [],
      _path_to_edited_doc: id,
      credentials,
      line: lineOf(credentials, writer_id),
      lettersOf: (version, pieces) => texts.lettersOf(id, version, pieces),
      is_in: false,
    }
    writers.add(writer)
    const length = () => writer.untaken + writer.untold() + socket.bufferedAmount
    const own = { household, length, drop: () => drop(writer) }
    unread.add(own)
    stream.on('data', ({ length }: Buffer) => (writer.untaken += length + room_of_a_piece))
    dev.logverbose(`sharewss: a new client ${writer.id} connected.`)
    socket.on('pong', () => {
      // nothing waits for more: whoever only keeps a text open leaves nothing here
      if (!writer.isAlive) writer.untaken -= room_of_a_piece
      writer.isAlive = true
    })
    // after its last words, which count only for as long as its right is known to last
    socket.on('close', async () => {
      await writer.taking
      writers.delete(writer)
      unread.delete(own)
      noteAnswer(writer)
    })
    socket.on('error', (error) =>
      dev.error(`sharewss: client connection errored for ${writer.id} with error = ${error}`),
    )
    await workFor(writer.line, () => letIn(writer, request.url!))
  }

  async function letIn(writer: Writer, address: string) {
    const { socket, _path_to_edited_doc: id } = writer
    const refusal = await refusalFor(id, writer.credentials)
    if (refusal) return end(writer, refusal)
    if (await hasMoved(address)) return end(writer, closings.removed)
    await inFairTurn(writer, () => texts.get(id))
    const text = await storedText(id)
    if (text === undefined) return end(writer, try_again_later)
    // their right may have ended meanwhile
    if (socket.readyState !== socket.OPEN) return
    if (!isEdited(id)) texts.open(id, text)
    writer.is_in = true
    const agent = relay.listen(streamOf(writer))
    agent.custom = { document: id, end: (code: number) => end(writer, code) }
    socket.resume()
  }

  function end(writer: Writer, code: number) {
    const { socket } = writer
    writer.is_in = false
    socket.resume() // a paused socket would never read the answer to its closing
    socket.close(code)
  }

  /** Ends connections that are silent though nothing of theirs waits here; forgets the texts that nobody edits. */
  function sweep() {
    const edited = new Set<string>()
    for (const writer of writers) {
      const { bytesRead } = writer.stream
      if (!writer.isAlive && writer.received === bytesRead && !writer.messages.length) {
        writer.socket.terminate()
        continue
      }
      writer.isAlive = false
      writer.received = bytesRead
      writer.socket.ping()
      edited.add(writer._path_to_edited_doc)
    }
    texts.rest(edited)
  }
  setInterval(sweep, sweeping).unref()

  log.tidy()
  setInterval(() => log.tidy(), 3_600_000).unref()

  const isEdited = (id: string) =>
    [...writers].some(
      ({ _path_to_edited_doc, is_in, socket }) =>
        _path_to_edited_doc === id && is_in && socket.readyState === socket.OPEN,
    )

  function endAt(path: ContentPath, code: number = closings.removed) {
    for (const writer of writersAt(path)) end(writer, code)
  }
  /** A new text may get the same name. */
  function endText(path_to_meta: ContentPath) {
    endAt(path_to_meta)
    texts.forget(sharedTextId(path_to_meta))
  }
  notices.on('fileRemoved', (_room, { path_to_meta }) => endText(path_to_meta))
  notices.on('filesRemoved', (_room, { paths_to_meta }) => paths_to_meta.forEach(endText))
  // the pages of those who write in it ask where it went, and go on there
  notices.on('folderLeft', (from, to) => {
    endAt(from)
    if (to) texts.move(from, to)
    else texts.forgetWithin(from)
  })
  // people also rename a folder by hand, and whoever stayed would bring its text into that of the next one
  notices.on('folderArrives', (path) => {
    endAt(path)
    // what was written in one that somebody removed by hand, or just before the server was killed
    texts.forgetWithin(path)
  })
  notices.on('textComes', (path_to_meta, text) => texts.noteComing(sharedTextId(path_to_meta), text))
  notices.on('textStored', (path_to_meta, text, is_shared) => {
    const id = sharedTextId(path_to_meta)
    if (is_shared) return texts.noteStored(id, text)
    endAt(path_to_meta, try_again_later)
    texts.forget(id)
  })
  notices.on('loginsEnded', () => {
    for (const writer of writers)
      if (writer.credentials.token && !personOf(writer.credentials)) end(writer, closings.login_ended)
  })
  // Whoever still may write comes back by themselves. To ask for each takes its time, in which those thrown out would read on.
  onEndedRights('ending shared texts', async (path_to_folder) => endAt(path_to_folder, try_again_later))
}

/** As the editor writes it, however a proxy has escaped it since. */
function documentOf(address: string): string {
  const { searchParams } = new URL(address, 'http://relay')
  return sharedTextId(searchParams.get(relay_query) ?? '')
}

/** Whether another folder has taken the place of the one in which the writer knows the text. */
async function hasMoved(address: string) {
  const heard = new URL(address, 'http://relay').searchParams.get(heard_query)
  const path = fileOfSharedText(documentOf(address))!
  return heard !== null && (await whereIs(path, Number(heard))) !== path
}

const requests = new Set(['hs', 'f', 's', 'u', 'op', 'pp'])

/** A connection speaks of the text for which it was let in, and never deletes it. */
function admitOwnDocument(
  { agent, data }: ShareDB.middleware.ReceiveContext,
  next: (refusal?: { code: string; message: string }) => void,
) {
  const { a, c, d, del, create } = data as Record<string, unknown> & { create?: { type?: unknown } }
  const is_greeting = a === 'hs' || a === 'pp'
  const is_own = c === shared_texts && d === agent.custom.document
  const is_text = !create || create.type === type.name || create.type === type.uri
  if (requests.has(a as string) && (is_greeting || is_own) && !del && is_text) return next()
  next({ code: 'not_allowed', message: 'Not about the text of this connection' })
}

/** Letters: more than fifty pages. */
const long_way = 100_000
const [short_ones, long_ones] = [limited(1), limited(1)]

/**
 * Writers take turns. A long text makes each change of it dear, and so does a long absence: whoever writes a letter doesn't wait
 * for those who wait for such, and requests pass after each.
 */
function inFairTurn({ line, lettersOf, stream, messages: [message] }: Writer, take: () => void) {
  const judge = ({ v, op }: Message = {}) => lettersOf(v, piecesOf(op).length) > long_way
  const is_long = (message?.length ?? 0) > long_way || judge(message && recordIn(message))
  async function takeWhole() {
    // thousands of changes that somebody missed leave as one
    stream.cork?.()
    try {
      take()
      // the document server is done by then
      await nextTurn()
    } finally {
      stream.uncork?.()
    }
  }
  async function takeLong() {
    const before = process.threadCpuUsage()
    await takeWhole()
    const { user, system } = process.threadCpuUsage(before)
    await wait((user + system) / 1000)
  }
  return workFor(line, () => (is_long ? long_ones(takeLong) : short_ones(takeWhole)))
}

/** Ends a connection at once, whatever it still has to say. */
function drop({ socket, messages }: Writer) {
  socket.terminate()
  messages.length = 0
}

/** As letters, it would be kept twice until it is read. */
const inBytes = (message: object) => Buffer.from(JSON.stringify(message))

/** Changes as others hear them, written once for all: one person may have a text open in hundreds of windows. */
const written = new WeakMap<object, Buffer>()

function forOthers(message: { op?: object }): Buffer {
  const key = message.op ?? message
  const bytes = written.get(key) ?? inBytes({ ...message, src: undefined })
  written.set(key, bytes)
  return bytes
}

/** The messages of a connection as the document server reads and writes them. */
function streamOf(writer: Writer): Duplex {
  const { id, socket } = writer
  /** By which its changes are known: whoever learnt it could make the next ones pass for repeated. */
  let own_id: string | undefined
  let passing = 0
  const stream = new Duplex({
    objectMode: true,
    read() {},
    write(message, _encoding, done) {
      own_id = message.id ?? own_id
      if (socket.readyState !== socket.OPEN) return done()
      const bytes = message.src === own_id ? inBytes(message) : forOthers(message)
      passing = bytes.length
      passOn(bytes.length, () => {
        passing = 0
        if (socket.readyState === socket.OPEN) socket.send(bytes, { binary: false })
        done()
      })
    },
    final(done) {
      socket.close()
      done()
    },
  })
  // thousands may wait behind the one that is passed on
  writer.untold = () => passing + stream.writableLength * room_of_a_piece
  const { messages } = writer
  const take = () => {
    const [text] = messages
    if (!text || !writer.is_in) return
    const message = recordIn(text)
    if (!message) socket.close(1007)
    else if (message.a === store_now) noteAnswer(writer)
    else stream.push(message)
  }
  async function takeAll() {
    socket.pause()
    for (; messages.length > 0; messages.shift()) {
      await inFairTurn(writer, take).catch((error) =>
        dev.error(`sharewss: a message from ${id} failed:`, error),
      )
      // until all others have it, or ever more would wait to be passed on
      await workFor(writer.line, giveWay)
    }
    writer.untaken = 0
    socket.resume()
  }
  socket.on('message', (message: Buffer) => {
    if (socket.readyState !== socket.OPEN) return
    dev.logverbose(`sharewss: message from ${id}`)
    messages.push(message)
    if (messages.length > most_messages) drop(writer)
    else if (messages.length === 1) writer.taking = takeAll()
  })
  stream.on('error', (error) => dev.error(`sharewss: the messages of ${id} ended:`, error))
  socket.on('close', async () => {
    await writer.taking
    stream.push(null)
    stream.destroy()
  })
  return stream
}

/** A long text has a value for each change of its letters' look. */
const most_values = 500_000

interface Message {
  a?: unknown
  v?: unknown
  op?: unknown
}

function recordIn(text: Buffer): Message | undefined {
  try {
    const message = readJSON(text, most_values)
    return isRecord(message) ? message : undefined
  } catch {
    return undefined
  }
}
