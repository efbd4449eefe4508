import type { Socket } from 'socket.io-client'
import type { ClientToServerEvents, ServerToClientEvents } from '#common/notices.ts'
import type { ContentPath } from '#common/records.ts'
import type { Login } from '../api/login.ts'
import type { Hub } from '../hub.ts'
import type { FolderStore } from './folder-store.ts'
import { normalizeRoomPath } from './room-name.ts'

export type LiveSocket = Socket<ServerToClientEvents, ClientToServerEvents>

interface Subscription {
  ref_count: number
  /** Joined for the whole visit. */
  pinned: boolean
  /** The server sends this room's notices now. */
  joined: boolean
  /** When the room last heard of a change before it was joined, by the server's clock. */
  last_change: number
  is_refused?: boolean
}

/** The rooms whose changes this page follows, counted by the screens that need them. */
export function createRooms({ hub, login, store }: { hub: Hub; login: Login; store: () => FolderStore }) {
  const rooms = new Map<ContentPath, Subscription>()
  let socket: LiveSocket | undefined

  async function enter(room: ContentPath, subscription: Subscription) {
    if (!socket?.connected) return
    subscription.is_refused = false
    // A slow answer counts, too. It fails only with the connection, after which the room is joined anew.
    const answer = socket.emitWithAck('joinRoom', { room, ...login.identity() })
    const admitted = await answer.catch(() => null)
    if (admitted === null || rooms.get(room) !== subscription || !socket.connected) return
    subscription.joined = admitted !== false
    subscription.is_refused = !subscription.joined
    subscription.last_change = Number(admitted)
    if (subscription.joined) await store().catchUp(room, { needed: subscription.pinned })
    else hub.emit('room.closed', { room })
  }

  return {
    isFollowed: (room: ContentPath) => rooms.has(room),
    isJoined: (room: ContentPath) => rooms.get(room)?.joined ?? false,

    /** Whether everything that happened since the server read a folder was heard, or is still to be. */
    hasHeardSince(room: ContentPath, read_at: number) {
      const subscription = rooms.get(room)
      return Boolean(subscription?.joined && subscription.last_change < read_at)
    },

    /** Whoever may read a folder may follow it: the right to it has come back since the room was refused. */
    hasRead(room: ContentPath) {
      const subscription = rooms.get(room)
      if (subscription?.is_refused) enter(room, subscription)
    },

    /** Follows a room. Nobody waits for it: what changed before it opens is read again. */
    join({ room, pinned = false }: { room: ContentPath; pinned?: boolean }) {
      const name = normalizeRoomPath(room)
      if (!name) return
      const subscription = rooms.get(name) ?? { ref_count: 0, pinned, joined: false, last_change: Infinity }
      rooms.set(name, subscription)
      subscription.pinned ||= pinned
      if (subscription.ref_count++ === 0) enter(name, subscription)
    },

    leave({ room }: { room: ContentPath }) {
      const name = normalizeRoomPath(room)
      const subscription = rooms.get(name)
      if (!subscription || subscription.pinned || --subscription.ref_count > 0) return
      if (socket?.connected) socket.emit('leaveRoom', { room: name })
      rooms.delete(name)
      store().drop(name)
    },

    attach(live: LiveSocket) {
      socket = live
    },

    /** At every connection: the server has forgotten which rooms the last one had joined. */
    async rejoin() {
      await Promise.all([...rooms].map(([room, subscription]) => enter(room, subscription)))
    },

    /** The server tells this page nothing more from the room, unless the right to it has come back by now. */
    closed({ room }: { room: ContentPath }) {
      const former = rooms.get(room)
      if (!former) return
      // an answer that had let it in may be heard only after this
      const subscription = { ...former, joined: false }
      rooms.set(room, subscription)
      store().outdate(room)
      enter(room, subscription)
    },

    lost() {
      for (const subscription of rooms.values()) subscription.joined = false
    },
  }
}

export type Rooms = ReturnType<typeof createRooms>
