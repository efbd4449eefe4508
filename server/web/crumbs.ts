import { IncomingMessage } from 'node:http'
import type { Socket } from 'node:net'
import { allowance } from '../rights/allowance.ts'
import { householdOf } from '../store/transfer/network.ts'
import { endReading } from './one-at-a-time.ts'

/** Bytes. What browsers and proxies send comes in far longer pieces. */
const short = 100
/** Each takes hundreds of times its length until it is joined with others. */
const most_crumbs = 300
/**
 * Of each household. A class whose scripts send tables line by line has far fewer; millions would take everybody's time,
 * also when thousands of connections share them.
 */
const crumbs_left = allowance({ free: 100_000, pause: 0.1 })

/**
 * A request whose body may not come in endless crumbs. Those that arrive together are kept as one piece, since each would
 * take a hundred times its length until somebody reads it.
 */
export class RequestWithoutCrumbs extends IncomingMessage {
  constructor(socket: Socket) {
    super(socket)
    let count = 0
    let crumbs: Buffer[] = []
    const push = this.push.bind(this)
    const pushCrumbs = () => {
      if (crumbs.length > 0) push(Buffer.concat(crumbs))
      crumbs = []
    }
    // the framework gives requests another prototype
    this.push = (piece: Buffer | null) => {
      if (piece && piece.length < short) {
        if (crumbs.push(piece) === 1) setImmediate(pushCrumbs)
        if (++count % most_crumbs === 0) {
          pushCrumbs()
          if (!crumbs_left.take(householdOf(this), most_crumbs)) {
            endCrumbs(socket)
            // or its end would still come, and the rest be missing
            this.destroy()
          }
        }
        return this.readableLength < this.readableHighWaterMark
      }
      pushCrumbs()
      return push(piece)
    }
  }
}

/** A closed connection would still hand on each of the ten thousand that may have come at once, so nobody takes them. */
function endCrumbs(socket: Socket) {
  endReading(socket)
  const { parser } = socket as unknown as { parser: Record<number, unknown> }
  const { kOnBody } = parser.constructor as unknown as { kOnBody: number }
  const take = parser[kOnBody]
  parser[kOnBody] = undefined
  // another connection gets the same parser
  setImmediate(() => (parser[kOnBody] = take))
}
