import { setTimeout as wait } from 'node:timers/promises'
import { io, type Socket } from 'socket.io-client'
import type { ClientToServerEvents, ServerToClientEvents } from '../../common/notices.ts'
import { markFields } from '../../common/field-marks.ts'
import type { ContentPath, Fields } from '../../common/records.ts'
import { admin_password } from './server.ts'

/** A busy machine may keep a server waiting for seconds. */
const PATIENCE_MS = 30_000

export interface Credentials {
  token?: string
  token_path?: ContentPath
  general_password?: string
  sessionID?: string
}

// eslint-disable-next-line @typescript-eslint/no-explicit-any -- each test knows what it asked for
type Answer = { status: number; body: any; headers: Headers }

/** Somebody who sends requests to the API of a test server. */
export function visitor(url: string, credentials?: Credentials | string) {
  const authorization = typeof credentials === 'object' ? JSON.stringify(credentials) : credentials

  async function send(method: string, path: string, body?: unknown, known?: Fields): Promise<Answer> {
    const is_form = body instanceof FormData
    const response = await fetch(`${url}/_api2/${path}`, {
      method,
      headers: {
        ...(authorization !== undefined && { authorization }),
        ...(known && { 'if-match': markFields(known) }),
        ...(body !== undefined && !is_form && { 'content-type': 'application/json' }),
      },
      body: body === undefined || is_form ? body : JSON.stringify(body),
    })
    const is_json = response.headers.get('content-type')?.includes('json')
    const answer = is_json ? await response.json() : Buffer.from(await response.arrayBuffer())
    return { status: response.status, body: answer, headers: response.headers }
  }

  return {
    url,
    credentials: typeof credentials === 'object' ? credentials : {},
    get: (path: string) => send('GET', path),
    post: (path: string, body: unknown = {}, known?: Fields) => send('POST', path, body, known),
    /** With the fields as they were `known`, the change holds only if they still are so. */
    patch: (path: string, body: unknown = {}, known?: Fields) => send('PATCH', path, body, known),
    delete: (path: string) => send('DELETE', path),
    upload: (path: string, name: string, content: string | Buffer<ArrayBuffer>, meta: object = {}) => {
      const form = new FormData()
      form.append(name, JSON.stringify(meta))
      form.append('file', new Blob([content]), name)
      return send('POST', path, form)
    },
  }
}

export type Visitor = ReturnType<typeof visitor>

/** Logs in to an account; by default to the one that every test server has. */
export async function login(url: string, token_path = 'authors/admin', $password = admin_password) {
  const { body } = await visitor(url).post(`${token_path}/_login`, { $password })
  if (!body.token) throw new Error(`Nobody logged in to ${token_path}: ${JSON.stringify(body)}`)
  return visitor(url, { token: body.token, token_path })
}

/** A name that the first try of a test hasn't taken: those of removed accounts are never free again. */
export const fresh = (name: string) => `${name} ${Date.now().toString(36)}`

/** Makes an account and logs in to it; a test that runs once more finds the one that it made before. */
export async function signUp(url: string, name: string, fields: object = {}) {
  const account = { name, requested_slug: name, $password: 'secret', $status: 'public', ...fields }
  const { body } = await visitor(url).post('authors/_create', account)
  return login(url, `authors/${body.new_folder_slug ?? name}`, 'secret')
}

/** Hears what a window in the given rooms would. */
export async function listener(url: string, rooms: string[], credentials: Credentials = {}) {
  const socket: Socket<ServerToClientEvents, ClientToServerEvents> = io(url, {
    auth: credentials,
    forceNew: true,
    transports: ['websocket'],
  })
  const session = await new Promise<{ sessionID: string; userID: string }>((resolve) =>
    socket.once('session', resolve),
  )
  // eslint-disable-next-line @typescript-eslint/no-explicit-any -- each test knows what it waits for
  const heard: { name: string; notice: any }[] = []
  socket.onAny((name, notice) => heard.push({ name, notice }))
  for (const room of rooms)
    await socket.timeout(PATIENCE_MS).emitWithAck('joinRoom', { room, ...credentials })

  return {
    ...session,
    socket,
    heard,
    /** What is heard until `expected` notices came and nothing follows them; it is then forgotten. */
    async next(expected = 0) {
      for (const end = Date.now() + PATIENCE_MS; heard.length < expected && Date.now() < end;) await wait(20)
      for (let known = -1; known !== heard.length; await wait(150)) known = heard.length
      return heard.splice(0)
    },
    close: () => socket.disconnect(),
  }
}
