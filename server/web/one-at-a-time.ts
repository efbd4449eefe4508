import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import type { Socket } from 'node:net'

/**
 * Lets each connection have one request answered at a time, as browsers and proxies ask: thousands that come in one
 * packet would hold up everybody, and their answers fill the memory. The next one may come a moment early.
 */
export function oneAtATime<Any extends Server>(server: Any): Any {
  const answers = new WeakMap<Socket, ServerResponse[]>()
  const emit = server.emit.bind(server)
  // by default, requests that name no host, or expect something, are refused past all others
  Object.assign(server, { requireHostHeader: false })
  server.on('checkExpectation', (request, response) => server.emit('request', request, response))
  server.emit = (event: string, ...about: unknown[]) => {
    if (event !== 'request') return emit(event, ...about)
    const [{ socket }, response] = about as [IncomingMessage, ServerResponse]
    const open = answers.get(socket) ?? []
    const [before] = open
    if (open.length > 1) endReading(socket)
    if (socket.destroyed) return true
    answers.set(socket, [...open, response])
    response.once('close', () => answers.set(socket, answers.get(socket)!.slice(1)))
    if (!before) return emit(event, ...about)
    before.once('close', () => socket.destroyed || emit(event, ...about))
    return true
  }
  return server
}

/**
 * A closed connection would still have each request read that has come: as if another protocol followed, they aren't. One that
 * asks for an upgrade would hand the parser to another connection at once.
 */
export function endReading(socket: Socket & { parser?: object }) {
  socket.destroy()
  const onIncoming = (next: IncomingMessage & { upgrade?: boolean }) => {
    next.upgrade = false
    return 2
  }
  Object.assign(socket.parser ?? {}, { onIncoming })
}
