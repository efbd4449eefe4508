import type { BaseServer, Socket } from 'engine.io'

export const linesOf = (engine: BaseServer) =>
  (engine as unknown as { clients: Record<string, Socket> }).clients

/**
 * Lines by requests on which nobody waits for news, the longest first: a browser does so again within a moment. One quick
 * request opens a line, and hundreds of thousands would fill the memory.
 */
const silent = new Set<Socket>()
const most_silent = 10_000

/** Looks after the lines to windows, or those to texts. */
export function lookAfterLines(engine: BaseServer) {
  engine.on('connection', (line: Socket) => {
    line.once('close', () => silent.delete(line))
    silent.add(line)
    if (silent.size > most_silent) silent.values().next().value!.close(true)
  })
  const looking = setInterval(() => Object.values(linesOf(engine)).forEach(lookAfter), 1000)
  looking.unref()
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
