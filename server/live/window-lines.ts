import { randomUUID } from 'node:crypto'
import type { Socket } from 'engine.io'
import { WebSocketServer, type ServerOptions, type WebSocket } from 'ws'
import { workFor, type Line } from '../store/disk/queues.ts'
import { giveWay } from '../store/disk/slices.ts'
import { hasFewValues } from '../store/transfer/json.ts'
import { householdOf } from '../store/transfer/network.ts'
import { heldFor, hold, room_of_a_piece } from '../store/transfer/unread.ts'
import { endLine, most_fragments, passOn, signs, SocketOfFewSigns, socketOf, unsentOn } from './lines.ts'

/** Bytes. Far more than a window says at once. */
const maxHttpBufferSize = 10_000
/** In which that may arrive. Letter by letter, it would take five hundred times its length until it is whole. */
const maxBufferedChunks = 100

/** Nothing travels packed: what thousands of windows say would wait, one after the other, until it is unpacked. */
class SocketsOfWindows extends WebSocketServer {
  constructor(options: ServerOptions) {
    super({
      ...options,
      // one in each round: thousands fit into a piece that arrives, and those of thousands of windows would hold up everybody
      allowSynchronousEvents: false,
      maxFragments: most_fragments,
      WebSocket: SocketOfFewSigns,
    })
  }
}

/** How the hub opens them. */
export const line_options = {
  // windows send more in several requests
  maxHttpBufferSize,
  maxBufferedChunks,
  // a notice to thousands that hear by requests would be packed for each of them, and every file waits behind that
  httpCompression: false as const,
  wsEngine: SocketsOfWindows,
}

/** A window names a room, or who shows it. */
const most_values = 30

/**
 * A connection is one window, though one small message could greet as thousands. Thousands of empty things in messages that
 * wait for their answer would fill the memory, and so would files whose last one never comes.
 */
export function admitOneWindow(connection: Socket) {
  let has_greeted = false
  // a hundred thousand in a moment would hold up everybody
  connection.on('packet', ({ type }: { type: string }) => {
    if (type !== 'message' && !signs.take((connection as unknown as { id: string }).id)) endLine(connection)
  })
  let has_asked = false
  connection.on('upgrading', (transport) => {
    if (!has_asked) return void (has_asked = true)
    // a page asks once whether a web socket gets through; to answer a hundred thousand times would hold up everybody, too
    transport.removeAllListeners('packet')
    ;(transport as unknown as { socket: WebSocket }).socket.terminate()
  })
  // apart from people there, or whoever opens a folder would wait before each of its files for all windows
  const line = [`windows at ${householdOf(connection.request)}`, randomUUID()] as const
  takeInTurn(connection, line)
  tellInTurn(connection, line)
  connection.prependListener('data', (message) => {
    // at once, so that nobody hears the message
    if (typeof message !== 'string' || !hasFewValues(Buffer.from(message), most_values))
      return void connection.close(true)
    if (!message.startsWith('0')) return
    if (has_greeted) connection.close()
    has_greeted = true
  })
}

/** Bytes of a window's messages that wait for their turn: one that comes back joins hundreds of rooms at once. */
const most_untaken = 2_000_000

/** Hundreds of windows that talk without a pause would hold up everybody, so their messages take turns with all other work. */
function takeInTurn(connection: Socket, line: Line) {
  const { emit, request } = connection
  const untaken: unknown[] = []
  // it may be empty
  const sizeOf = (message: unknown) => ((message as string | undefined)?.length ?? 0) + room_of_a_piece
  connection.emit = (name: string, ...told: unknown[]) => {
    if (name !== 'data') return emit.call(connection, name, ...told)
    untaken.push(told[0])
    hold(request, sizeOf(told[0]))
    if (heldFor(request) > most_untaken) endLine(connection)
    else if (untaken.length === 1) void workFor(line, takeAll)
    return true
  }
  async function takeAll() {
    const socket = socketOf(connection)
    socket?.pause()
    for (; untaken.length > 0; hold(request, -sizeOf(untaken.shift()))) {
      await giveWay()
      if (connection.readyState !== 'open') break
      emit.call(connection, 'data', untaken[0])
    }
    untaken.length = 0
    socket?.resume()
  }
}

/** What a window is told while it waits for a long notice leaves with that. Of those that hear by requests, little waits. */
function tellInTurn(connection: Socket, line: Line) {
  const unsent = connection as unknown as { flush: () => void; writeBuffer: unknown[] }
  const flush = unsent.flush.bind(connection)
  let is_waiting = false
  unsent.flush = () => {
    if (connection.transport.name === 'polling') return flush()
    if (is_waiting || !connection.transport.writable || !unsent.writeBuffer.length) return
    is_waiting = true
    const pass = () => {
      is_waiting = false
      flush()
    }
    // whoever saves something would stand behind all who hear of it
    workFor(line, () => passOn(unsentOn(connection), pass))
  }
}
