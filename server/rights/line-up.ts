import type { IncomingMessage } from 'node:http'
import { setImmediate as nextRound } from 'node:timers/promises'
import { limited, workFor } from '../store/disk/queues.ts'
import { callerOf } from './credentials.ts'

const beginning = limited(1)

/**
 * Lets requests begin one by one, while the steps of those before go on; senders take turns. Whatever a request waits for
 * later, it stands in its sender's line: this is what keeps one person's thousand wishes from holding up everybody.
 */
export function lineUp(req: IncomingMessage, _res: unknown, next: () => void) {
  const { from, person } = callerOf(req)
  void workFor([from, person], async () => {
    await beginning(nextRound)
    if (!req.socket.destroyed) next()
  })
}
