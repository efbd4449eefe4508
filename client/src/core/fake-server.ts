import axios, { AxiosError, type InternalAxiosRequestConfig } from 'axios'
import mitt from 'mitt'
import { read_at_header } from '#common/notices.ts'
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

  async function adapter(config: InternalAxiosRequestConfig) {
    const name = `${config.method?.toUpperCase()} ${config.url}`
    const data = typeof config.data === 'string' ? JSON.parse(config.data) : config.data
    requests.push({ name, data, authorization: String(config.headers.Authorization) })
    const answer = name in answers ? answers[name] : new Refusal(404, 'not_found')
    const found = await (typeof answer === 'function' ? answer(data) : answer)
    const headers = { [read_at_header]: String(Date.now()) }
    const response = { status: 200, statusText: '', headers, config, data: structuredClone(found) }
    if (!(found instanceof Refusal)) return response
    const { status, body } = found
    throw new AxiosError('refused', 'ERR_BAD_REQUEST', config, {}, { ...response, status, data: body })
  }

  const hub = mitt<Pick<HubEvents, keyof HubEvents>>()
  const socket = fakeSocket()
  const http = axios.create({ adapter })
  const api = createApi({ http, hub, connect: () => socket as unknown as LiveSocket })
  return { api, hub, socket, answers, requests, names: () => requests.map(({ name }) => name) }
}

/** When the rooms last changed. */
const long_ago: number = 1

/** A socket whose server side is the test: `receive` is what the server sends, `sent` what it got. */
function fakeSocket() {
  const listeners = new Map<string, (payload: unknown) => void>()
  const socket = {
    connected: false,
    sent: [] as string[],
    on: (name: string, listener: (payload: never) => void) => listeners.set(name, listener as () => void),
    receive: (name: string, payload?: unknown) => listeners.get(name)?.(payload),
    emit: (name: string, payload?: { room?: string }) =>
      socket.sent.push([name, payload?.room].filter(Boolean).join(' ')),
    refused: new Set<string | undefined>(),
    async emitWithAck(name: string, payload: { room?: string }) {
      socket.emit(name, payload)
      return socket.refused.has(payload.room) ? false : long_ago
    },
    connect() {
      socket.connected = true
      socket.receive('connect')
      return socket
    },
    disconnect: () => socket.lose('io client disconnect'),
    lose(reason = 'transport close') {
      if (socket.connected) {
        socket.connected = false
        socket.receive('disconnect', reason)
      }
      return socket
    },
  }
  return socket
}
