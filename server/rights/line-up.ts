import type { IncomingMessage } from 'node:http'
import { setImmediate as nextRound } from 'node:timers/promises'
import { limited, workFor, type Line } from '../store/disk/queues.ts'
import { callerOf, personOf, type Credentials } from './credentials.ts'

const beginning = limited(1)
/**
 * For so many milliseconds requests begin one after the other, and then those before them go on. If only one began each time,
 * a class that opens thousands of pictures while it works would wait for half a minute.
 */
const slice = 5
let slice_began = 0

let connections = 0

/** To be told of each new connection. */
export const noteConnection = () => void connections++

/**
 * Node.js hears of one new connection in each round, and those that come wait behind each other, whoever they are from: so
 * nothing begins until all are in, or for so many milliseconds.
 */
export async function letOthersIn(most_ms: number) {
  const end = performance.now() + most_ms
  // only the rest of this one
  await nextRound()
  for (let before; before !== connections && performance.now() < end;) {
    before = connections
    await nextRound()
  }
}

async function nextSlice() {
  if (performance.now() - slice_began < slice) return
  await letOthersIn(10 * slice)
  slice_began = performance.now()
}

/**
 * A class without accounts has one address, so each connection from there takes its own turn: nobody waits for all that
 * somebody else wants. However many there are, those at the same address who are logged in take turns apart from them.
 */
export function lineOf(credentials: Credentials, connection: unknown): Line {
  const person = personOf(credentials)
  return person ? [credentials.from, person] : [`visitors at ${credentials.from}`, String(connection)]
}

/**
 * Lets requests begin one by one, while senders take turns. Whatever a request waits for later, it stands in its sender's
 * line: this is what keeps one person's thousand wishes from holding up everybody.
 */
export function lineUp(req: IncomingMessage, _res: unknown, next: () => void) {
  void workFor(lineOf(callerOf(req), req.socket.remotePort), async () => {
    await beginning(nextSlice)
    if (!req.socket.destroyed) next()
  })
}
