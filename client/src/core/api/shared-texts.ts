import type { KnownFolder } from '#common/notices.ts'
import { fileOfSharedText, heard_query, polled_path, relay_path, relay_query } from '#common/shared-texts.ts'
import type { Context } from './context.ts'
import { PolledSocket } from './polled-socket.ts'

export function sharedTextRequests({ http, login }: Context) {
  return {
    /**
     * The way to everybody who edits the same text, also by requests. Browsers add no headers to a web socket, so the
     * login is its protocol.
     */
    openSharedText(id: string, by_requests = false, lost?: KnownFolder): WebSocket {
      const path = fileOfSharedText(id) ?? ''
      const known = lost ?? http.knownFolder(path)
      if (by_requests) {
        const query = { [relay_query]: path, ...(known && { [heard_query]: String(known.heard) }) }
        const extraHeaders = { Authorization: login.authorization() }
        return new PolledSocket({ path: polled_path, query, extraHeaders }) as unknown as WebSocket
      }
      const query = `${relay_query}=${id}${known ? `&${heard_query}=${known.heard}` : ''}`
      const server = `${location.protocol === 'https:' ? 'wss' : 'ws'}://${location.host}${relay_path}?${query}`
      const protocol = btoa(login.authorization()).replace(
        /[+/=]/g,
        (sign) => ({ '+': '-', '/': '_' })[sign] ?? '',
      )
      return new WebSocket(server, protocol)
    },
  }
}
