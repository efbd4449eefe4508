import { codeOf, type ErrorRecord } from '#common/errors.ts'
import { known_folder_header, type KnownFolder, type Moved } from '#common/notices.ts'
import { mark_header } from '#common/request-marks.ts'
import type { Sender } from './browser-sender.ts'

/** What a request may say. */
export interface RequestOptions {
  /** In place of the API's own address. */
  base_url?: string
  params?: Record<string, unknown>
  headers?: Record<string, string>
  /** JSON where nothing else is said. */
  responseType?: 'text' | 'blob'
  onUploadProgress?: (progress: UploadProgress) => void
  signal?: AbortSignal
}

export interface UploadProgress {
  loaded: number
  /** Unknown for some bodies. */
  total?: number
}

export interface HttpRequest extends RequestOptions {
  method: 'GET' | 'POST' | 'PATCH' | 'DELETE'
  url: string
  data?: unknown
}

export interface HttpAnswer<Data = unknown> {
  status: number
  /** By their names in small letters. */
  headers: Partial<Record<string, string>>
  data: Data
}

/** No answer came, nobody wants it any more, or the server refused or failed. */
export type HttpFailure = 'ERR_NETWORK' | 'ERR_CANCELED' | 'ERR_BAD_REQUEST' | 'ERR_BAD_RESPONSE'

export class HttpError extends Error {
  code: HttpFailure
  response?: HttpAnswer
  constructor(code: HttpFailure, response?: HttpAnswer) {
    super(response ? `The server answered ${response.status}` : code)
    this.code = code
    this.response = response
  }
}

/** Hears of every request and what came of it. */
export interface RequestListener {
  sent: (request: HttpRequest) => void
  answered: (request: HttpRequest, answer: HttpAnswer) => void
  failed: (request: HttpRequest, error: HttpError) => void
}

/** Sends requests below one address, with the login of that moment unless a request brings its own. */
export function createHttp({ base_url, send }: { base_url: string; send: Sender }) {
  const settings = {
    base_url,
    authorization: () => '',
    listener: undefined as RequestListener | undefined,
    /** The innermost folder around an address that this page has read. */
    knownFolder: (_url: string): KnownFolder | undefined => undefined,
    /** The folder that was meant has moved. */
    onMoved: (_notice: Moved['moved']) => {},
  }

  /** Paths may come from a link: none may carry the login to another site. */
  function addressOf({ url, base_url = settings.base_url, params = {} }: Omit<HttpRequest, 'method'>) {
    const given = Object.entries(params).filter(([, value]) => value !== undefined && value !== null)
    const query = new URLSearchParams(given.map(([name, value]) => [name, String(value)])).toString()
    const address = base_url && url ? `${base_url}/${url.replace(/^\/+/, '')}` : base_url || url
    return query ? `${address}${address.includes('?') ? '&' : '?'}${query}` : address
  }

  /** Who asks, and for which folder. */
  function headersFor(url: string): Record<string, string> {
    const known = settings.knownFolder(url)
    return {
      Authorization: settings.authorization(),
      ...(known && { [known_folder_header]: encodeURIComponent(JSON.stringify(known)) }),
    }
  }

  const isOutdated = ({ headers }: HttpRequest) => headers?.Authorization !== settings.authorization()

  /** A change whose answer got lost may have been made. By its mark the server knows it when it comes again. */
  async function sendSurely(request: HttpRequest) {
    const address = addressOf(request)
    if (request.method === 'GET') return send(address, request)
    const marked = { ...request, headers: { ...request.headers, [mark_header]: newMark() } }
    return send(address, marked).catch((error) => {
      if (codeOf(error) !== 'ERR_NETWORK') throw error
      return send(address, marked)
    })
  }

  async function ask<Data>(asked: HttpRequest): Promise<HttpAnswer<Data>> {
    const request = { ...asked, headers: { ...headersFor(asked.url), ...asked.headers } }
    settings.listener?.sent(request)
    try {
      const answer = await sendSurely(request)
      // refused for a login or a password that has changed meanwhile
      if (answer.status === 401 && !asked.headers?.Authorization && isOutdated(request)) return ask(asked)
      const { moved } = ((answer.data as ErrorRecord | undefined)?.err_infos ?? {}) as Partial<Moved>
      if (answer.status === 404 && moved) settings.onMoved(moved)
      if (answer.status >= 400)
        throw new HttpError(answer.status < 500 ? 'ERR_BAD_REQUEST' : 'ERR_BAD_RESPONSE', answer)
      settings.listener?.answered(request, answer)
      return answer as HttpAnswer<Data>
    } catch (error) {
      if (error instanceof HttpError) settings.listener?.failed(request, error)
      throw error
    }
  }

  return Object.assign(settings, {
    addressOf,
    headersFor,
    get: <Data>(url: string, options?: RequestOptions) => ask<Data>({ ...options, method: 'GET', url }),
    delete: <Data>(url: string, options?: RequestOptions) => ask<Data>({ ...options, method: 'DELETE', url }),
    post: <Data>(url: string, data?: unknown, options?: RequestOptions) =>
      ask<Data>({ ...options, method: 'POST', url, data }),
    patch: <Data>(url: string, data?: unknown, options?: RequestOptions) =>
      ask<Data>({ ...options, method: 'PATCH', url, data }),
  })
}

/** Pages that came without encryption know no `randomUUID`. */
const newMark = () =>
  [...crypto.getRandomValues(new Uint32Array(4))].map((part) => part.toString(36)).join('')

export type Http = ReturnType<typeof createHttp>
