import { IncomingMessage, type Server } from 'node:http'
import { Socket } from 'node:net'
import { dev } from '../log/dev-log.ts'

/** What throws while a server deals with a connection ends that connection; by default, it would end the process. */
export function failAlone<Any extends Server>(server: Any): Any {
  const emit = server.emit.bind(server)
  server.emit = (event: string, ...about: unknown[]) => {
    try {
      return emit(event, ...about)
    } catch (error) {
      const connection = about
        .map((value) => (value instanceof IncomingMessage ? value.socket : value))
        .find((value) => value instanceof Socket)
      if (!connection) throw error
      dev.error(`A connection failed (${event}):`, error)
      connection.destroy()
      return true
    }
  }
  return server
}
