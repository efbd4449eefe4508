import { hub } from '../hub.ts'
import { HttpError, type HttpAnswer, type HttpRequest } from './http.ts'

/** Brings a request to an address. It fails only when there is no answer. */
export type Sender = (address: string, request: HttpRequest) => Promise<HttpAnswer>

/** Only the older of the browser's two ways tells how much of an upload has left. */
export const sendByBrowser: Sender = (address, request) =>
  request.onUploadProgress ? upload(address, request) : fetchAnswer(address, request)

async function fetchAnswer(address: string, request: HttpRequest): Promise<HttpAnswer> {
  const { method, signal, responseType } = request
  try {
    const answer = await fetch(address, { method, signal, ...contentOf(request) })
    const headers = Object.fromEntries(answer.headers)
    const data = responseType === 'blob' ? await answer.blob() : read(await answer.text(), responseType)
    return { status: answer.status, headers, data }
  } catch {
    throw new HttpError(signal?.aborted ? 'ERR_CANCELED' : 'ERR_NETWORK')
  }
}

/** What was on its way when the connection was renewed, and then doesn't move for so long, hangs on the former one. */
const SILENCE = 10_000

function upload(address: string, request: HttpRequest): Promise<HttpAnswer> {
  const { method, signal, responseType, onUploadProgress } = request
  const { body, headers } = contentOf(request)
  const sender = new XMLHttpRequest()
  let silence: ReturnType<typeof setTimeout> | undefined
  const listen = () => {
    clearTimeout(silence)
    silence = setTimeout(() => sender.abort(), SILENCE)
  }
  hub.on('socketio.connect', listen)
  const answer = new Promise<HttpAnswer>((resolve, reject) => {
    const fail = () => reject(new HttpError(signal?.aborted ? 'ERR_CANCELED' : 'ERR_NETWORK'))
    if (signal?.aborted) return fail()
    signal?.addEventListener('abort', () => sender.abort())
    sender.open(method, address)
    for (const [name, value] of Object.entries(headers)) sender.setRequestHeader(name, value)
    sender.upload.onprogress = ({ loaded, total, lengthComputable }) => {
      if (silence) listen()
      onUploadProgress?.({ loaded, total: lengthComputable ? total : undefined })
    }
    sender.onerror = sender.onabort = fail
    sender.onload = () =>
      resolve({ status: sender.status, headers: {}, data: read(sender.responseText, responseType) })
    sender.send(body)
  })
  return answer.finally(() => {
    clearTimeout(silence)
    hub.off('socketio.connect', listen)
  })
}

function contentOf({ data, headers = {} }: HttpRequest) {
  if (data === undefined) return { headers }
  if (data instanceof FormData || data instanceof Blob) return { headers, body: data }
  return { headers: { 'Content-Type': 'application/json', ...headers }, body: JSON.stringify(data) }
}

/** What is no JSON comes from something between us and the server, and says so by its text. */
function read(text: string, type?: 'text' | 'blob'): unknown {
  if (type === 'text') return text
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}
