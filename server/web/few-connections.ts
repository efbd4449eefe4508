import type { Server } from 'node:http'
import type { Socket } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { Server as TLSServer } from 'node:tls'
import { limited, workFor } from '../store/disk/queues.ts'
import { makeRoom } from '../store/transfer/make-room.ts'
import { householdOf } from '../store/transfer/network.ts'

/**
 * Encrypted, each takes 65 kB for as long as somebody keeps it open, be it half begun, and there is room for 60,000 from one
 * address. A school with a thousand tablets has half as many.
 */
const most_connections = 15_000

/** Those that are open, and where they come from. */
const open = new Map<Socket, string>()

const beginning = limited(1)
/** Milliseconds, in which new connections are heard of, and everybody works. A school that comes back has thousands. */
const pause = 1

/**
 * Lets nobody fill the memory with connections, nor keep others waiting for theirs: households take turns. Not for a server
 * behind another one, from which all would come.
 */
export function fewConnections<Any extends Server>(server: Any): Any {
  const emit = server.emit.bind(server)
  server.emit = (event: string, ...about: unknown[]) => {
    if (event !== 'connection') return emit(event, ...about)
    const [socket] = about as [Socket]
    const household = householdOf({ socket } as never)
    open.set(socket, household)
    socket.once('close', () => open.delete(socket))
    if (open.size > most_connections) makeRoom(open, (one) => one.destroy())
    if (!(server instanceof TLSServer)) return emit(event, socket)
    // nobody else listens until its turn comes, and one reset connection would end the process
    socket.on('error', () => socket.destroy())
    const begin = async () => {
      if (socket.destroyed) return
      emit(event, socket)
      await wait(pause)
    }
    void workFor([household], () => beginning(begin))
    return true
  }
  return server
}
