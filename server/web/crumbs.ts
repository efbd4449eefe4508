import { IncomingMessage } from 'node:http'
import type { Socket } from 'node:net'

/** More than the lines of most tables that a script sends one by one. */
const many = 10_000
/** Bytes. What browsers and proxies send comes in far longer pieces. */
const short = 100

/**
 * A request whose body may not come in endless crumbs. Each piece is kept as a buffer of its own: four megabytes, byte by
 * byte, would take a gigabyte and everybody's time.
 */
export class RequestWithoutCrumbs extends IncomingMessage {
  constructor(socket: Socket) {
    super(socket)
    let pieces = 0
    let bytes = 0
    const push = this.push.bind(this)
    // the framework gives requests another prototype
    this.push = (piece: Buffer | null) => {
      pieces++
      bytes += piece?.length ?? 0
      if (pieces <= many || bytes >= pieces * short) return push(piece)
      socket.destroy()
      return false
    }
  }
}
