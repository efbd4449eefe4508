import type { ServerResponse } from 'node:http'

/**
 * Hangs up on a request for which there is no room, but not without a word: a proxy would take us for broken, and send
 * nobody's requests for a while. Pages send it again, as after any other broken line.
 */
export function turnAway(response: ServerResponse, line: { destroy: () => unknown }) {
  response.writeHead(503)
  response.end()
  line.destroy()
}
