import { codeOf, type ErrorRecord } from '#common/errors.ts'
import { known_folder_header, type KnownFolder, type Moved } from '#common/notices.ts'
import { folderAbove } from '#common/paths.ts'
import { mark_header } from '#common/request-marks.ts'
import { isPublication } from '#common/rights.ts'
import type { ContentPath } from '#common/records.ts'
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
  /** The folder that is meant, where another page has read it. */
  known?: KnownFolder
  /** Meant for this place alone: should its folder have moved, it isn't sent after it. */
  stays?: boolean
  /** Sent until it is answered, however long the line is away. */
  patience?: Patience | null
}

export interface Patience {
  /** The line is away. */
  onWait?: () => void
  /** Whether it had arrived, though its answer got lost: a server that started anew knows no marks of before. */
  findArrived?: () => Promise<unknown>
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

/** From one place to another. */
type Move = [from: ContentPath, to: ContentPath]

/** Hears of every request and what came of it. */
export interface RequestListener {
  sent: (request: HttpRequest) => void
  answered: (request: HttpRequest, answer: HttpAnswer) => void
  failed: (request: HttpRequest, error: HttpError) => void
}

/** What breaks this often, though the line is there, always would. While the line is away, nothing is tried. */
const MOST_TRIES = 10

/** Sends requests below one address, with the login of that moment unless a request brings its own. */
export function createHttp({ base_url, send }: { base_url: string; send: Sender }) {
  const settings = {
    base_url,
    authorization: () => '',
    listener: undefined as RequestListener | undefined,
    /** The innermost folder around an address that this page has read. */
    knownFolder: (_url: string): KnownFolder | undefined => undefined,
    /** Former places of folders, and where these are by now, for screens that have stayed there and name them still. */
    moves: (): Move[] => [],
    /** The folder that was meant has moved; the page may have heard of that since it asked. */
    onMoved: (_notice: Moved['moved'], _known?: KnownFolder) => {},
    /** Resolves when another try may succeed. */
    connectionBack: async (_wait: { tries: number; signal?: AbortSignal }) => {},
  }

  /** Paths may come from a link: none may carry the login to another site. */
  function addressOf({ url, base_url = settings.base_url, params = {} }: Omit<HttpRequest, 'method'>) {
    const given = Object.entries(params).filter(([, value]) => value !== undefined && value !== null)
    const query = new URLSearchParams(given.map(([name, value]) => [name, String(value)])).toString()
    const address = base_url && url ? `${base_url}/${url.replace(/^\/+/, '')}` : base_url || url
    return query ? `${address}${address.includes('?') ? '&' : '?'}${query}` : address
  }

  /** Who asks, and for which folder. */
  function headersFor(url: string, known = settings.knownFolder(url)): Record<string, string> {
    return {
      Authorization: settings.authorization(),
      ...(known && { [known_folder_header]: encodeURIComponent(JSON.stringify(known)) }),
    }
  }

  const isOutdated = ({ headers }: HttpRequest) => headers?.Authorization !== settings.authorization()

  /**
   * The one place where something is sent again. A change whose answer got lost may have been made: by its mark the
   * server knows it when it comes again.
   */
  async function sendSurely(request: HttpRequest): Promise<HttpAnswer> {
    const address = addressOf(request)
    const { method, patience, signal } = request
    const mark = method !== 'GET' && { [mark_header]: newMark() }
    const marked = { ...request, headers: { ...request.headers, ...mark } }
    for (let tries = 0; ; tries++) {
      try {
        const answer = await send(address, marked)
        if (!isFromBetween(answer, request)) return answer
        // what stands before the server waits a minute, but a year's photos take longer: the server goes on
        const goes_on = answer.status === 504 && (patience || tries < MOST_TRIES)
        if (!goes_on) throw new HttpError('ERR_NETWORK')
      } catch (error) {
        const is_last = patience ? tries === MOST_TRIES : tries >= (mark ? 1 : 0)
        if (codeOf(error) !== 'ERR_NETWORK' || is_last) throw error
      }
      if (!patience) continue
      patience.onWait?.()
      await settings.connectionBack({ tries, signal })
      const data = !signal?.aborted && (await patience.findArrived?.())
      if (data) return { status: 200, headers: {}, data }
    }
  }

  async function ask<Data>(named: HttpRequest): Promise<HttpAnswer<Data>> {
    const asked = named.known ? named : along(named, settings.moves())
    if (settings.base_url && asked.base_url === undefined && makesDetour(asked.url)) {
      const data = { code: 'not_found' }
      throw new HttpError('ERR_BAD_REQUEST', { status: 404, headers: {}, data })
    }
    const known = asked.known ?? settings.knownFolder(asked.url)
    const request = { ...asked, headers: { ...headersFor(asked.url, known), ...asked.headers } }
    settings.listener?.sent(request)
    try {
      const answer = await sendSurely(request)
      // refused for a login or a password that has changed meanwhile, or not told where its folder went
      const is_refused = [401, 403, 404].includes(answer.status)
      if (is_refused && !asked.headers?.Authorization && isOutdated(request)) return ask({ ...asked, known })
      const { moved } = ((answer.data as ErrorRecord | undefined)?.err_infos ?? {}) as Partial<Moved>
      if (answer.status === 404 && moved) {
        settings.onMoved(moved, known)
        const follower = !asked.stays && sentAfter(asked, moved)
        if (follower) return ask(follower)
      }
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
    delete: <Data>(url: string, options?: RequestOptions) =>
      ask<Data>({ stays: true, ...options, method: 'DELETE', url }),
    post: <Data>(url: string, data?: unknown, options?: RequestOptions) =>
      ask<Data>({ ...options, method: 'POST', url, data }),
    patch: <Data>(url: string, data?: unknown, options?: RequestOptions) =>
      ask<Data>({ ...options, method: 'PATCH', url, data }),
  })
}

/** The request as it is meant once the folder has moved that its address names; nothing when it names another one. */
function sentAfter(
  request: HttpRequest,
  { path_to_folder: from, moved_to: to, heard }: Moved['moved'],
): HttpRequest | undefined {
  if (!to || !isAt(request.url, from)) return undefined
  // in another project, a publication would show others of the same names
  const has_new_project = isPublication(from) && folderAbove(from) !== folderAbove(to)
  if (has_new_project && JSON.stringify(request.data ?? '').includes('"meta_filename_in_project"'))
    return undefined
  // this page may have known another one there
  return { ...along(request, [[from, to]]), known: { path: to, heard } }
}

/** A request that names everything where it is after these moves. */
function along(request: HttpRequest, moves: Move[]): HttpRequest {
  if (!moves.length) return request
  const rename = (text: string) => {
    const start = text.startsWith('/') ? 1 : 0
    const [from, to] = moves.find(([from]) => isAt(text.slice(start), from)) ?? ['', '']
    return text.slice(0, start) + to + text.slice(start + from.length)
  }
  const withPaths = (json: string) =>
    JSON.parse(json, (_name, value) => (typeof value === 'string' ? rename(value) : value))
  const { url, data } = request
  return { ...request, url: rename(url), data: isFile(data) ? data : data && withPaths(JSON.stringify(data)) }
}

/**
 * A path may come from a link, or from what somebody else stored. Browsers follow `..` in it, also as `%2e%2E`, and take
 * `\` for `/`: whoever only opened a page would write in another folder.
 */
const makesDetour = (path: string) =>
  /(^|\/)(\.|%2e){1,2}[\0- ]*(\/|$)|[\\\t\n\r]/i.test(path.split(/[?#]/)[0]!)

/**
 * What stands before the server says in its place that it can't be reached, or shows a page of its own, as hotels do: a
 * change that it took for a visit would be lost.
 */
const isFromBetween = ({ status, data }: HttpAnswer, { responseType }: RequestOptions) =>
  typeof data !== 'object' && (status > 501 || (status < 400 && responseType !== 'text'))

/** Whether an address or a path is that of a folder, or of something in it: `a/b`, `a/b/c`, `a/b?cover`, `a/b.zip`. */
const isAt = (text: string, folder: string) =>
  text.startsWith(folder) && /^([/?]|\.zip|$)/.test(text.slice(folder.length))

const isFile = (data: unknown) => data instanceof FormData || data instanceof Blob

/** Pages that came without encryption know no `randomUUID`. */
export const newMark = () =>
  [...crypto.getRandomValues(new Uint32Array(4))].map((part) => part.toString(36)).join('')

export type Http = ReturnType<typeof createHttp>
