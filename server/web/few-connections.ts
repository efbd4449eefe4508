import type { Server } from 'node:http'
import type { Socket } from 'node:net'
import { Server as TLSServer } from 'node:tls'
import { letOthersIn, noteConnection } from '../rights/line-up.ts'
import { makeRoom } from '../store/transfer/make-room.ts'
import { householdOf } from '../store/transfer/network.ts'

/**
 * Encrypted, each takes 65 kB for as long as somebody keeps it open, be it half begun, and there is room for 60,000 from one
 * address. A school with a thousand tablets has half as many.
 */
const most_connections = 15_000

/**
 * Whose encryption isn't agreed yet. Each asks for half a millisecond of everybody's time once it greets, and thousands that
 * were silent may greet at the same moment. Of a school that comes back all at once, a few hundred do so side by side.
 */
const most_greeting = 1500

/** Those that are open, and where they come from. */
const open = new Map<Socket, string>()
const greeting = new Map<Socket, string>()

/** Bytes. Films on their way, and pages that people work with, have more than what somebody opens by the thousand. */
const useOf = ({ bytesRead, bytesWritten }: Socket) => bytesRead + bytesWritten

/**
 * Lets nobody fill the memory with connections, nor keep others waiting for theirs: households take turns. Not for a server
 * behind another one, from which all would come.
 */
export function fewConnections<Any extends Server>(server: Any): Any {
  const emit = server.emit.bind(server)
  /** Those of each household that haven't begun, the newest last. */
  const waiting = new Map<string, Socket[]>()
  let is_beginning = false

  async function begin() {
    is_beginning = true
    while (waiting.size > 0)
      for (const [household, beside] of [...waiting]) {
        // behind thousands that somebody opens at the same address, nobody's turn would come
        const newest = beside.pop()!
        if (beside.length === 0) waiting.delete(household)
        if (newest.destroyed) continue
        greeting.set(newest, household)
        if (greeting.size > most_greeting) makeRoom(greeting, (one) => one.destroy())
        emit('connection', newest)
        await letOthersIn(1)
      }
    is_beginning = false
  }

  server.emit = (event: string, ...about: unknown[]) => {
    if (event === 'secureConnection') greeting.delete((about[0] as { _parent: Socket })._parent)
    if (event !== 'connection') return emit(event, ...about)
    noteConnection()
    const [socket] = about as [Socket]
    const household = householdOf({ socket } as never)
    open.set(socket, household)
    socket.once('close', () => {
      open.delete(socket)
      greeting.delete(socket)
    })
    if (open.size > most_connections) makeRoom(open, (one) => one.destroy(), useOf)
    if (!(server instanceof TLSServer)) return emit(event, socket)
    // nobody else listens until its turn comes, and one reset connection would end the process
    socket.on('error', () => socket.destroy())
    const beside = waiting.get(household) ?? []
    waiting.set(household, beside)
    // those that have ended wait, too: for as long as others come, nobody would forget them
    if (beside.push(socket) > most_connections) beside.shift()!.destroy()
    if (!is_beginning) void begin()
    return true
  }
  return server
}
