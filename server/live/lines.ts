import { randomUUID } from 'node:crypto'
import { ServerResponse, type IncomingMessage } from 'node:http'
import type { BaseServer, Socket } from 'engine.io'
import type { NextFunction, Request, Response } from 'express'
import { WebSocket } from 'ws'
import { longest_body } from '#common/shared-texts.ts'
import { allowance } from '../rights/allowance.ts'
import { lineUp } from '../rights/line-up.ts'
import { giveWay } from '../store/disk/slices.ts'
import { makeRoom } from '../store/transfer/make-room.ts'
import { householdOf } from '../store/transfer/network.ts'
import {
  countPiece,
  dropExcess,
  forgetUnread,
  heldFor,
  room_of_a_piece,
  unread,
} from '../store/transfer/unread.ts'
import { turnAway } from '../store/transfer/turn-away.ts'

export const longest_message = 2 * longest_body

/**
 * At once, of one sender. Editors send a few; millions would be taken apart in one go, while everybody waits, and a thousand
 * tiny ones of each of thousands of windows would fill the memory.
 */
export const most_messages = 100

/** In one request: more than a page has to say at once. To take thousands of tiny ones apart would hold up everybody. */
const most_together = 400

/**
 * Of one message on a web socket. Browsers make a hundred of the longest; thousands of single letters, each kept until the
 * last has come, would take two hundred times their length.
 */
export const most_fragments = 300

/** Those of a page that it is still there. */
export const signs = allowance({ free: 100, pause: 1000 })

/** What has come and waits to be taken apart. */
type Receiver = { _buffers: Buffer[]; _bufferedBytes: number; _headIndex: number }

/** Ten thousand signs fit into each piece that arrives, and would hold up everybody. So would last words. */
export class SocketOfFewSigns extends WebSocket {
  readonly id = randomUUID()
  readonly counted = ['ping', 'pong', 'message'].map((name) =>
    this.on(name, () => {
      if (name === 'message' && this.readyState === this.OPEN) return
      if (!signs.take(this.id)) this.terminate()
    }),
  )

  private get receiver() {
    return (this as unknown as { _receiver?: Receiver })._receiver
  }
  get untaken(): number {
    return this.receiver?._bufferedBytes ?? 0
  }

  /** By itself, it would still take apart all that has come. */
  override terminate() {
    super.terminate()
    Object.assign(this.receiver ?? {}, { _buffers: [], _bufferedBytes: 0, _headIndex: 0 } satisfies Receiver)
  }
}

/** Bytes that were passed on since others had their turn, and how many may be. */
let passed = 0
const most_passed = 1_000_000

/**
 * One person may have a text or a project open in a thousand windows: a long word that they write there would keep everybody
 * waiting until each of them has it. What a class hears of a letter leaves at once.
 */
export function passOn(length: number, pass: () => void) {
  if (!passed) setImmediate(() => (passed = 0))
  passed += length
  if (passed < most_passed) pass()
  else void giveWay().then(pass)
}

export const linesOf = (engine: BaseServer) =>
  (engine as unknown as { clients: Record<string, Socket> }).clients

/**
 * Lines by requests on which nobody waits for news, the longest first: a browser does so again within a moment. One quick
 * request opens a line, and hundreds of thousands would fill the memory.
 */
const silent = new Map<Socket, string>()
const most_silent = 10_000
/** A connection that has closed has no address any more. */
const households = new WeakMap<Socket, string>()

/** Those that pages ask with; what names a thousand would keep a hundred times their length for as long as the line is open. */
const most_parameters = 10

/** Looks after the lines to windows, or those to texts. */
export function lookAfterLines(engine: BaseServer) {
  // a web socket that waited for a second would be ended
  engine.use((request: IncomingMessage, response: unknown, next: () => void) => {
    if (!(response instanceof ServerResponse)) return next()
    lineUp(request, response, async () => {
      // it takes all news along that wait for it, which may be megabytes
      if (request.method === 'GET') await giveWay()
      if (!request.socket.destroyed) next()
    })
  })
  engine.use(({ _query }: { _query: object }, _response: unknown, next: (refusal?: Error) => void) =>
    next(Object.keys(_query).length > most_parameters ? new Error('Too many parameters') : undefined),
  )
  // the engine hangs up in the middle of it, and a proxy that still sends would take us for broken
  engine.use((request: IncomingMessage, response: ServerResponse, next: (refusal?: Error) => void) => {
    if (!(Number(request.headers['content-length']) > engine.opts.maxHttpBufferSize!)) return next()
    response.shouldKeepAlive = true
    next(new Error('Too long'))
  })
  // whoever asks who is here, but reads no list, would fill the memory with them; what waits for a web socket counts for its line
  engine.use((request: Request, response: Response, next: NextFunction) =>
    response instanceof ServerResponse ? forgetUnread(request, response, next) : next(),
  )
  // answered as scripts, any page of another site could read the id of a line, and write by it
  engine.use((request: { _query: { j?: string } }, _response: unknown, next: () => void) => {
    delete request._query.j
    next()
  })
  engine.use((request: IncomingMessage, response: ServerResponse, next: () => void) => {
    let messages = 0
    if (request.method === 'POST')
      request.on('data', (piece: Buffer) => {
        countPiece(request, piece)
        messages += piece.toString('latin1').split('\x1e').length - 1
        if (messages <= most_together) return
        // or they would still be taken apart, and answered as well
        request.removeAllListeners('data').removeAllListeners('end')
        process.nextTick(() => response.headersSent || turnAway(response, request))
      })
    next()
  })
  engine.on('connection', (line: Socket) => {
    const household = householdOf(line.request)
    const length = () => {
      const { bufferedAmount = 0, untaken = 0 } = socketOf(line) ?? {}
      return unsentOn(line, room_of_a_piece) + bufferedAmount + untaken + heldFor(line.request)
    }
    const news = { household, length, drop: () => endLine(line) }
    unread.add(news)
    line.once('close', () => {
      unread.delete(news)
      silent.delete(line)
    })
    households.set(line, household)
    silent.set(line, household)
    if (silent.size > most_silent) makeRoom(silent, (one) => one.close(true))
  })
  const look = () => {
    Object.values(linesOf(engine)).forEach(lookAfter)
    dropExcess()
  }
  setInterval(look, 1000).unref()
}

/** Letters of what waits until the line is free for it, and the room that each thing takes besides. */
export function unsentOn(line: Socket, room = 0): number {
  const { writeBuffer } = line as unknown as { writeBuffer: { data?: string }[] }
  return writeBuffer.reduce((sum, { data = '' }) => sum + data.length + room, 0)
}

export const socketOf = ({ transport }: Socket) => (transport as { socket?: SocketOfFewSigns }).socket

/** Ends a line at once: a proper end would wait behind what isn't read, and go on reading. */
export function endLine(line: Socket) {
  socketOf(line)?.terminate()
  line.close(true)
}

/**
 * Answers a request that waits for news when there are none. Browsers keep six connections, and of their tabs without web
 * sockets each holds one, and another for the text that is open there: what they save would wait for half a minute.
 */
function lookAfter(line: Socket) {
  const { transport } = line
  if (transport.name === 'polling' && !transport.writable) return void silent.set(line, households.get(line)!)
  silent.delete(line)
  if (transport.name === 'polling') transport.send([{ type: 'noop' }])
}
