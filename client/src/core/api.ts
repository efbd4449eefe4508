/*
 * Wires login, folder store, rooms and live connection around one `http` object and merges the
 * request families into a single api. Requests pass through `ask` or `answered`, where a failure
 * becomes the error record that callers catch. The store's fetch takes an answer that the page has
 * asked for already, or else sends a request. `init` restores the login before it opens the
 * connection, then follows the authors and one's own account.
 */
import { heard_header, read_at_header } from '#common/notices.ts'
import type { ContentPath } from '#common/records.ts'
import { accountRequests } from './api/accounts.ts'
import { address, type Context } from './api/context.ts'
import { sendByBrowser } from './api/browser-sender.ts'
import { createProcessError } from './api/failures.ts'
import { firstAnswer } from './api/first-answers.ts'
import { fileRequests } from './api/files.ts'
import { folderRequests } from './api/folders.ts'
import { createHttp, type Http, type HttpAnswer } from './api/http.ts'
import { instanceRequests } from './api/instance.ts'
import { createLogin } from './api/login.ts'
import { sharedTextRequests } from './api/shared-texts.ts'
import { taskRequests } from './api/tasks.ts'
import { hub, type Hub } from './hub.ts'
import { waitForConnection } from './live/connection-back.ts'
import { connectToServer, createConnection, type Connect } from './live/connection.ts'
import { createFolderStore } from './live/folder-store.ts'
import { createRooms } from './live/rooms.ts'

/** The client's one gateway to the server: requests, the live connection, and the folders it holds. */
export function createApi({
  http,
  hub,
  connect = connectToServer,
}: {
  http: Http
  hub: Hub
  connect?: Connect
}) {
  const login = createLogin({ hub })
  const processError = createProcessError({ http, hub, login })

  http.authorization = login.authorization

  async function answered<Data>(request: Promise<HttpAnswer<Data>>) {
    try {
      // Without this `await`, a rejected request would slip past the `catch` and reach callers as
      // a raw error.
      return await request
    } catch (error) {
      throw await processError(error)
    }
  }
  const ask = async <Data>(request: Promise<HttpAnswer<Data>>) => (await answered(request)).data

  // `rooms` is declared further down, so these callbacks may run only once that line has been
  // passed; before, they would throw a ReferenceError.
  const store = createFolderStore({
    hub,
    async fetch(path, patience) {
      // While the server still checks a stored token, `restoreLogin` keeps it in `offered`;
      // `tokenpath` gets it only afterwards.
      const { token } = login.offered ?? login.tokenpath
      // An early answer can be older than a change, so a folder whose room is joined is read from
      // the server.
      const first = rooms.isJoined(path) ? undefined : await firstAnswer(address(path), token)
      // A screen goes along by itself.
      const options = { stays: true, patience }
      const { data, headers } = first ?? (await answered(http.get<unknown>(address(path), options)))
      rooms.hasRead(path)
      // A missing header counts as 0: with only the second one sent, as `12`, `read_at` is 0 and
      // `heard` is 12.
      const [read_at, heard] = [read_at_header, heard_header].map((name) => Number(headers[name] ?? 0))
      return { data, read_at: read_at!, heard: heard! }
    },
    isFollowed: (path) => rooms.isFollowed(store.placeNow(path)),
    isJoined: (path) => rooms.isJoined(store.placeNow(path)),
    hasHeardSince: (path, read_at) => rooms.hasHeardSince(store.placeNow(path), read_at),
  })
  http.knownFolder = store.knownFolder
  http.moves = store.moves
  http.onMoved = store.folderMoved
  const rooms = createRooms({ hub, login, store: () => store })

  const context: Context = { http, hub, login, store, ask, answered }
  const connection = createConnection({ ...context, rooms, connect })
  http.connectionBack = waitForConnection({ hub, isConnected: () => connection.state.connected })
  const accounts = accountRequests(context)
  const folders = folderRequests(context)

  /** For the whole visit. */
  async function follow(path: string, read: () => Promise<unknown>) {
    rooms.join({ room: path, pinned: true })
    // A failed read ends here as a warning, so starting up and logging in go on without that
    // folder.
    await read().catch(() => console.warn(`${path} is not known yet`))
  }

  const followAuthors = () => follow('authors', () => folders.getFolders({ path: 'authors' }))

  /** Every screen asks what the person may do. */
  async function followOneself() {
    const { token_path } = login.tokenpath
    if (token_path) await follow(token_path, () => folders.getFolder({ path: token_path }))
  }
  // another window has logged in, maybe with somebody else
  hub.on('app.login_came_back', () => void followOneself())

  return {
    ...folders,
    ...fileRequests(context),
    ...sharedTextRequests(context),
    ...taskRequests(context),
    ...instanceRequests(context),
    ...accounts,

    /** The folders and lists that the client holds, by content path. Read it; only the core writes it. */
    store: store.store,
    join: rooms.join,
    leave: rooms.leave,

    /** Starts the live connection and waits for one's own account; the names of the others may come later. */
    async init() {
      // This only prompts for a missing instance password and doesn't wait for it, so the
      // connection may open without one; `submitGeneralPassword` renews it later.
      await accounts.restoreLogin()
      connection.open()
      followAuthors()
      await followOneself()
    },

    // Must stand after `...accounts`, whose method of the same name it replaces. A refused
    // password rejects before anything is followed.
    async loginToFolder(account: { path: ContentPath; password: string }) {
      await accounts.loginToFolder(account)
      await follow(account.path, () => folders.getFolder(account))
    },

    async submitGeneralPassword(submitted: { password: string; remember_on_this_device?: boolean }) {
      await accounts.submitGeneralPassword(submitted)
      // Until now the server refused it every room.
      connection.renew()
      // Neither rejects over a failed read: `true` means that the password was accepted, not that
      // the folders have arrived.
      await Promise.all([followAuthors(), followOneself()])
      return true
    },

    connectionBack: http.connectionBack,
    knownFolder: store.knownFolder,
    placeNow: store.placeNow,
    fileShown: store.fileShown,
    /** To be called when the server says that it takes the login no more. */
    endLogin: login.end,

    reconnectSocket: connection.reconnectSocket,
    renewConnection: connection.renew,
    getAndTrackUsers: connection.getAndTrackUsers,
    updateSelfPath: connection.updateSelfPath,

    // A getter, because a login replaces the whole `tokenpath` object; a plain property would keep
    // the one from when `createApi` ran.
    get tokenpath() {
      return login.tokenpath
    },
    get general_password() {
      return login.general_password
    },
    get connected() {
      return connection.state.connected
    },
    get users() {
      return connection.state.users
    },
    get self_user_id() {
      return connection.state.self_user_id
    },
    get all_devices_connected() {
      return connection.all_devices_connected.value
    },
    get other_devices_connected() {
      return connection.other_devices_connected.value
    },
  }
}

export const http = createHttp({ base_url: `${location.origin}/_api2`, send: sendByBrowser })
/**
 * `createApi` writes its hooks onto the `http` it is given, so a second api on the same object
 * would overwrite those of the first.
 */
export const api = createApi({ http, hub })
