import { computed, reactive, shallowRef } from 'vue'
import { io } from 'socket.io-client'
import type { Presence, SocketHandshake } from '#common/notices.ts'
import type { ContentPath } from '#common/records.ts'
import type { Context } from '../api/context.ts'
import type { LiveSocket, Rooms } from './rooms.ts'

/** Makes the socket without opening it; `auth` is asked for at every connection. */
export type Connect = (auth: () => SocketHandshake) => LiveSocket
export const connectToServer: Connect = (auth) => {
  const socket = io({
    autoConnect: false,
    // Some school networks let no web socket through.
    transports: ['websocket', 'polling'],
    tryAllTransports: true,
    auth: (send) => send(auth()),
  })
  // Some never answer one. Whoever begins by requests goes on to a web socket as soon as one has opened.
  socket.io.on('reconnect_attempt', () => (socket.io.opts.transports = ['polling', 'websocket']))
  return socket
}

/** The live connection: rooms, change notices, tasks, and who else is here. */
export function createConnection({
  http,
  hub,
  login,
  store,
  rooms,
  connect,
}: Context & { rooms: Rooms; connect: Connect }) {
  let socket: LiveSocket | undefined
  let path_shown: string | undefined
  /** What the server knows from the current connection's first message. */
  let path_told: string | undefined
  /** Whether the server has said who we are in the current connection; it forgets who we were in the last one. */
  let is_introduced = false

  const state = reactive({
    connected: false,
    /** Replaced with each change. Hundreds of windows may come and go each second: to follow every field would freeze the page. */
    users: shallowRef<Presence[]>([]),
    self_user_id: undefined as string | undefined,
    is_tracking_users: false,
  })

  const all_devices_connected = computed(() => {
    const { users, self_user_id } = state
    return users.map((user) => ({ ...user, is_self: user.id === self_user_id }))
  })
  const other_devices_connected = computed(() =>
    all_devices_connected.value.filter(({ is_self }) => !is_self),
  )

  function handshake(): SocketHandshake {
    const { general_password } = login
    const sessionID = localStorage.getItem('sessionID')
    path_told = path_shown
    return {
      ...(sessionID && { sessionID }),
      ...login.identity(),
      ...(general_password && { general_password }),
      ...(path_shown && { path: path_shown }),
    }
  }

  /** After a lost connection it is asked anew. */
  function getAndTrackUsers() {
    state.is_tracking_users = true
    // kept at once: who comes next may stand in the same answer to a request
    return new Promise<Presence[]>((resolve) => {
      if (socket?.connected) socket.emit('trackUsers', (users) => resolve((state.users = users)))
      else resolve(state.users)
    })
  }

  /** Tells the others which page this device shows. */
  async function updateSelfPath(path: ContentPath) {
    path_shown = path
    // Nobody asked for this: a session that the server no longer knows introduces itself anew, without a word here.
    if (is_introduced) await http.patch(`_users/${state.self_user_id}`, { path })
  }

  function follow(live: LiveSocket) {
    live.on('connect', () => {
      state.connected = true
      hub.emit('socketio.connect', { socketid: live.id })
      rooms.rejoin()
    })
    live.on('disconnect', (reason) => {
      state.connected = false
      is_introduced = false
      rooms.lost()
      store.outdateAll()
      // Our own reconnection, for instance once a password was accepted, is no loss.
      if (reason !== 'io client disconnect') hub.emit('socketio.disconnect', reason)
    })
    live.on('connect_error', (error) => hub.emit('socketio.connect_error', error))
    live.on('session', async ({ sessionID, userID }) => {
      localStorage.setItem('sessionID', sessionID)
      state.self_user_id = userID
      is_introduced = true
      // Each connection is a new user to the others, who don't know its page yet.
      if (path_shown !== undefined && path_shown !== path_told)
        await updateSelfPath(path_shown).catch(() => {})
      if (state.is_tracking_users) getAndTrackUsers()
    })

    live.on('roomClosed', rooms.closed)
    live.on('folderCreated', store.folderCreated)
    live.on('folderUpdated', store.folderUpdated)
    live.on('folderRemoved', store.folderRemoved)
    live.on('fileCreated', store.fileCreated)
    live.on('fileUpdated', store.fileUpdated)
    live.on('fileRemoved', store.fileRemoved)
    live.on('filesRemoved', store.filesRemoved)
    live.on('taskStatus', (notice) => hub.emit('task.status', notice))
    live.on('taskEnded', (notice) => hub.emit('task.ended', notice))

    live.on('userJoined', (user) => {
      if (!state.users.some(({ id }) => id === user.id)) state.users = [...state.users, user]
    })
    live.on('userUpdated', ({ id, changed_data }) => {
      state.users = state.users.map((user) =>
        user.id === id ? { ...user, meta: { ...user.meta, ...changed_data } } : user,
      )
    })
    live.on('userLeft', (id) => {
      state.users = state.users.filter((user) => user.id !== id)
    })
  }

  /** A new connection presents the login and the instance password as they are now. */
  function renew() {
    socket?.disconnect().connect()
  }

  return {
    state,
    all_devices_connected,
    other_devices_connected,
    getAndTrackUsers,
    updateSelfPath,

    /** Once a visit: the live frame starts anew after a page that is shown without it. */
    open() {
      if (socket) return
      socket = connect(handshake)
      rooms.attach(socket)
      follow(socket)
      state.is_tracking_users = true
      socket.connect()
      // The rooms that only the account could hear are closed.
      hub.on('app.login_ended', renew)
      // And the server tells nothing more to those who came with the old password.
      hub.on('app.password_changed', renew)
    },

    /** Connects at once, also in the pause between two attempts. */
    reconnectSocket() {
      if (!state.connected) renew()
    },
    renew,
  }
}
