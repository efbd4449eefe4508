import type { BaseServer, Socket } from 'engine.io'
import type { WebSocket } from 'ws'
import { householdOf } from '../store/transfer/network.ts'
import { forgetUnread } from '../store/transfer/unread.ts'

export const linesOf = (engine: BaseServer) =>
  (engine as unknown as { clients: Record<string, Socket> }).clients

/**
 * Lines by requests on which nobody waits for news, the longest first: a browser does so again within a moment. One quick
 * request opens a line, and hundreds of thousands would fill the memory.
 */
const silent = new Set<Socket>()
const most_silent = 10_000
/** A connection that has closed has no address any more. */
const households = new WeakMap<Socket, string>()

/** Those that pages ask with; what names a thousand would keep a hundred times their length for as long as the line is open. */
const most_parameters = 10

/** Looks after the lines to windows, or those to texts. */
export function lookAfterLines(engine: BaseServer, most_unread?: number) {
  engine.use(({ _query }: { _query: object }, _response: unknown, next: (refusal?: Error) => void) =>
    next(Object.keys(_query).length > most_parameters ? new Error('Too many parameters') : undefined),
  )
  // whoever asks who is here, but reads no list, would fill the memory with them
  engine.use(forgetUnread(most_unread))
  // answered as scripts, any page of another site could read the id of a line, and write by it
  engine.use((request: { _query: { j?: string } }, _response: unknown, next: () => void) => {
    delete request._query.j
    next()
  })
  engine.on('connection', (line: Socket) => {
    line.once('close', () => silent.delete(line))
    households.set(line, householdOf(line.request))
    silent.add(line)
    if (silent.size > most_silent) makeRoom()
  })
  const look = () => {
    const lines = Object.values(linesOf(engine))
    lines.forEach(lookAfter)
    Map.groupBy(lines, (line) => households.get(line)).forEach(closeUnread)
  }
  setInterval(look, 1000).unref()
}

/** Bytes. A school that gets its longest lists all at once is below. */
const most_in_web_sockets = 200_000_000

/** Who asks and reads nothing, over ever new web sockets, would fill the memory: the oldest of a household go. */
function closeUnread(lines: Socket[]) {
  let bytes = 0
  for (const line of lines.toReversed()) {
    const { socket } = line.transport as { socket?: WebSocket }
    if (!socket?.bufferedAmount) continue
    bytes += socket.bufferedAmount
    // a proper end would wait behind what isn't read
    if (bytes > most_in_web_sockets) socket.terminate()
  }
}

const many = 1000

/**
 * Whoever has most of them gives way: others may be behind a slow proxy, which takes seconds between two requests. Where
 * nobody has many, the oldest go.
 */
function makeRoom() {
  const of_households = [...Map.groupBy(silent, (line) => households.get(line)).values()]
  const most = of_households.sort((one, other) => other.length - one.length)[0]!
  const leaving = most.length > many ? most : [...silent]
  for (const line of leaving.slice(0, many)) line.close(true)
}

/**
 * Answers a request that waits for news when there are none. Browsers keep six connections, and of their tabs without web
 * sockets each holds one, and another for the text that is open there: what they save would wait for half a minute.
 */
function lookAfter(line: Socket) {
  const { transport } = line
  if (transport.name === 'polling' && !transport.writable) return void silent.add(line)
  silent.delete(line)
  if (transport.name === 'polling') transport.send([{ type: 'noop' }])
}
