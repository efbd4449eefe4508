import { IncomingMessage } from 'node:http'
import type { Socket } from 'node:net'

/** More than the lines of most tables that a script sends one by one. */
const many = 10_000
/** Bytes. What browsers and proxies send comes in far longer pieces. */
const short = 100
const loaf = 100 * short

/**
 * A request whose body may not come in endless crumbs. Each piece would be kept as a buffer of its own, four megabytes in a
 * gigabyte: short ones are joined. Only to receive them takes everybody's time, too.
 */
export class RequestWithoutCrumbs extends IncomingMessage {
  constructor(socket: Socket) {
    super(socket)
    let pieces = 0
    let bytes = 0
    let joined: Buffer | undefined
    let length = 0
    const push = this.push.bind(this)
    function pushJoined() {
      // a copy, or whoever sends longer ones in between would have a whole loaf kept for each crumb
      const goes_on = length === 0 || push(Buffer.from(joined!.subarray(0, length)))
      length = 0
      return goes_on
    }
    // the framework gives requests another prototype
    this.push = (piece: Buffer | null) => {
      pieces++
      bytes += piece?.length ?? 0
      if (pieces > many && bytes < pieces * short) {
        socket.destroy()
        return false
      }
      if (!piece || piece.length >= short) {
        pushJoined()
        return push(piece)
      }
      joined ??= Buffer.allocUnsafeSlow(loaf)
      length += piece.copy(joined, length)
      return length <= loaf - short || pushJoined()
    }
  }
}
