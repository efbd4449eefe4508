/*
 * Builds the real API object on top of a made-up server, so that tests run the client's own code
 * without a network. Requests go through `send`, which notes them and looks up the answer, while
 * live messages go through a fake socket that the test drives by hand. Test and server share
 * `answers`, `departures` and `socket`, so changes made between two requests count from the next
 * one on.
 */
import mitt from 'mitt'
import {
  heard_header,
  known_folder_header,
  read_at_header,
  type Presence,
  type SocketHandshake,
} from '#common/notices.ts'
import type { Sender } from './api/browser-sender.ts'
import { createHttp } from './api/http.ts'
import { createApi } from './api.ts'
import type { HubEvents } from './hub.ts'
import type { LiveSocket } from './live/rooms.ts'

/** What a refused request answers. */
export class Refusal {
  status: number
  body: { code: string; err_infos?: unknown }
  constructor(status: number, code: string, err_infos?: unknown) {
    this.status = status
    this.body = { code, err_infos }
  }
}

/** For tests: an API object whose server answers what `answers` says, by method and path. */
export function fakeServer(answers: Record<string, unknown> = {}) {
  const requests: { name: string; data: unknown; authorization: string }[] = []
  /** How many folders have left their place. */
  const departures = { count: 0 }

  const send: Sender = async (_address, { method, url, data: asked, headers = {} }) => {
    const name = `${method} ${url}`
    // These are noted as they are, since a trip through JSON would lose a file's content and can't
    // carry undefined.
    const is_file = asked === undefined || asked instanceof Blob || asked instanceof FormData
    // The copy holds what JSON would carry: fields that are undefined drop out, and later changes
    // by the caller don't alter the note.
    const data = is_file ? asked : JSON.parse(JSON.stringify(asked))
    requests.push({ name, data, authorization: headers.Authorization! })
    // `in` lets a listed answer of null or undefined count as an answer instead of a 404.
    const answer = name in answers ? answers[name] : new Refusal(404, 'not_found')
    // Without the header, 'null' is parsed, so an answering function gets null as its second
    // argument.
    const known = JSON.parse(decodeURIComponent(headers[known_folder_header] ?? 'null'))
    const found = await (typeof answer === 'function' ? answer(data, known) : answer)
    // Checked after the call, so a function may also return a refusal.
    if (found instanceof Refusal) return { status: found.status, headers: {}, data: found.body }
    return {
      status: 200,
      headers: { [read_at_header]: String(Date.now()), [heard_header]: String(departures.count) },
      data: structuredClone(found),
    }
  }

  const hub = mitt<Pick<HubEvents, keyof HubEvents>>()
  const socket = fakeSocket()
  const http = createHttp({ base_url: '/_api2', send })
  const api = createApi({
    http,
    hub,
    // The handshake is put into the one shared socket, where `connect` calls it anew for each
    // connection.
    connect: (handshake) => Object.assign(socket, { handshake }) as unknown as LiveSocket,
  })
  return { api, hub, socket, answers, departures, requests, names: () => requests.map(({ name }) => name) }
}

/** When the rooms last changed. */
const long_ago: number = 1

/** A socket whose server side is the test: `receive` is what the server sends, `sent` what it got. */
function fakeSocket() {
  // Holds one listener for each name: a second `on` with the same name replaces the first.
  const listeners = new Map<string, (payload: unknown) => void>()
  const socket = {
    connected: false,
    handshake: (): SocketHandshake => ({}),
    /** With what each connection began. */
    handshakes: [] as SocketHandshake[],
    sent: [] as string[],
    on: (name: string, listener: (payload: never) => void) => listeners.set(name, listener as () => void),
    receive: (name: string, payload?: unknown) => listeners.get(name)?.(payload),
    // A function as payload is an acknowledgement and gets a copy of the users; anything else is
    // noted, as "name room" or the bare name when there is no room.
    emit(name: string, payload?: { room?: string } | ((users: Presence[]) => void)) {
      if (typeof payload === 'function') payload([...socket.users])
      else socket.sent.push([name, payload?.room].filter(Boolean).join(' '))
    },
    refused: new Set<string | undefined>(),
    users: [] as Presence[],
    async emitWithAck(name: string, payload: { room?: string }) {
      socket.emit(name, payload)
      // A refused room is still noted in `sent` before false comes back.
      return socket.refused.has(payload.room) ? false : long_ago
    },
    connect() {
      socket.handshakes.push(socket.handshake())
      // Set before the listener runs, so that it finds the socket connected.
      socket.connected = true
      socket.receive('connect')
      return socket
    },
    disconnect: () => socket.lose('io client disconnect'),
    lose(reason = 'transport close') {
      // Losing a line twice tells of it once.
      if (socket.connected) {
        socket.connected = false
        socket.receive('disconnect', reason)
      }
      return socket
    },
  }
  return socket
}
