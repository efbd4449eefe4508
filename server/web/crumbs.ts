import { IncomingMessage } from 'node:http'
import type { Socket } from 'node:net'

/** More than the lines of most tables that a script sends one by one. */
const many = 10_000
/** Bytes. What browsers and proxies send comes in far longer pieces. */
const short = 100
/** Each takes hundreds of times its length until it is joined with others. */
const most_crumbs = 300

/**
 * A request whose body may not come in endless crumbs: four megabytes, byte by byte, would take everybody's time. Those that
 * arrive together are kept as one piece, since each would take a hundred times its length until somebody reads it.
 */
export class RequestWithoutCrumbs extends IncomingMessage {
  constructor(socket: Socket) {
    super(socket)
    let pieces = 0
    let bytes = 0
    let crumbs: Buffer[] = []
    const push = this.push.bind(this)
    const pushCrumbs = () => {
      if (crumbs.length > 0) push(Buffer.concat(crumbs))
      crumbs = []
    }
    // the framework gives requests another prototype
    this.push = (piece: Buffer | null) => {
      pieces++
      bytes += piece?.length ?? 0
      if (pieces > many && bytes < pieces * short) {
        socket.destroy()
        return false
      }
      if (piece && piece.length < short) {
        if (crumbs.push(piece) === 1) setImmediate(pushCrumbs)
        // those of a thousand connections may come before that
        else if (crumbs.length === most_crumbs) pushCrumbs()
        return this.readableLength < this.readableHighWaterMark
      }
      pushCrumbs()
      return push(piece)
    }
  }
}
