import { fileOfSharedText, heard_query, relay_path, relay_query } from '#common/shared-texts.ts'
import type { Context } from './context.ts'

export function sharedTextRequests({ http, login }: Context) {
  return {
    /** The way to everybody who edits the same text. Browsers add no headers to it, so the login is its protocol. */
    openSharedText(id: string): WebSocket {
      const known = http.knownFolder(fileOfSharedText(id) ?? '')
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
