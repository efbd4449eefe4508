import { EventEmitter } from 'node:events'
import type { IncomingMessage, Server } from 'node:http'
import { attach, type Socket } from 'engine.io'
import { WebSocket } from 'ws'
import { polled_path } from '#common/shared-texts.ts'
import { linesOf, longest_message, lookAfterLines, most_messages } from './lines.ts'

/** Tells of the bytes that come. */
export type Arrivals = EventEmitter & { bytesRead: number; cork?: () => void; uncork?: () => void }

type Asked = IncomingMessage & { _query: { sid?: string } }

/** Brings the messages that come by requests, from where no web socket gets through. */
export function onPolledSocket(
  server: Server,
  /** Answers with the code of the refusal, if somebody isn't let in: strangers could fill the memory. */
  refuse: (request: IncomingMessage) => Promise<number | undefined>,
  open: (socket: WebSocket, request: IncomingMessage, arrivals: Arrivals) => void,
) {
  const lines = attach(server, {
    path: polled_path,
    transports: ['polling'],
    maxHttpBufferSize: longest_message,
    // as in the hub
    httpCompression: false,
    allowRequest: async (request, answer) => {
      const code = await refuse(request)
      answer(String(code), code === undefined)
    },
  })
  lookAfterLines(lines)
  lines.use((request: Asked, _response: unknown, next: (refusal?: Error) => void) => {
    // its id stands in addresses, which proxies write down
    const line = linesOf(lines)[request._query.sid ?? '']
    if (line && line.request.headers.authorization !== request.headers.authorization)
      return next(new Error('The line of somebody else'))
    next()
  })
  lines.on('connection', (line: Socket) => {
    const socket = new PolledSocket(line)
    open(socket as unknown as WebSocket, line.request, socket)
  })
}

/** All that the relay needs of a web socket. */
class PolledSocket extends EventEmitter {
  readonly OPEN = WebSocket.OPEN
  readonly bytesRead = 0
  /** What waits is counted for the line. */
  readonly bufferedAmount = 0
  private readonly line: Socket
  /** What comes before its sender is let in. */
  private early?: Buffer[] = []

  constructor(line: Socket) {
    super()
    this.line = line
    line.on('message', (text) => {
      const message = Buffer.from(text ?? '')
      this.emit('data', message)
      if (!this.early) this.emit('message', message)
      // its sender may wait for minutes behind their own work
      else if (this.early.push(message) > most_messages) this.terminate()
    })
    line.on('close', () => this.emit('close'))
  }

  get readyState() {
    return this.line.readyState === 'open' ? WebSocket.OPEN : WebSocket.CLOSED
  }
  /** Requests can't be held back: the relay counts what waits. */
  pause() {}
  resume() {
    const { early = [] } = this
    this.early = undefined
    for (const message of early) this.emit('message', message)
  }
  send(text: string | Buffer) {
    this.line.send(String(text))
  }
  /** The line has no codes of its own. */
  close(code?: number) {
    if (code) this.line.send(String(code))
    this.line.close()
  }
  terminate() {
    this.line.close(true)
  }
  /** The line finds out by itself. */
  ping() {
    this.emit('pong')
  }
}
