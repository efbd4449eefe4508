/*
 * Hooks into the client's `listener` and prints a collapsed console group when a request is sent,
 * answered or failed. Headers and bodies pass through the `shown…` functions, which shape them for
 * reading and lean on `masked` to replace the values of known keys. The start time noted in `sent`
 * gives the duration that the other two print.
 */
import type { Http, HttpRequest } from '../api/http.ts'
import { toast } from '../telling/toasts.ts'

/**
 * Compared with whole key names, at every depth and with case.
 */
const secrets = ['token', '$password', 'new_password', 'general_password', 'signup_password', 'sessionID']

/** In debug mode, prints each request and what came of it to the console, without its secrets. */
export function setupRequestDebugLogger(http: Http) {
  // Keyed by the request object itself, so `answered` and `failed` must get the same object as
  // `sent`. Entries vanish with their requests.
  const began = new WeakMap<HttpRequest, number>()
  const since = (request: HttpRequest) => Date.now() - began.get(request)!

  http.listener = {
    sent(request) {
      toast.log(nameOf(request), { delay: 3000 })
      began.set(request, Date.now())
      print(`🔵 REQUEST ${nameOf(request)}`, {
        'Full URL:': http.addressOf(request),
        'Headers:': shownHeaders(request),
        ...shownBody(request.data, 200),
      })
    },
    answered(request, { status, headers, data }) {
      const duration = since(request)
      print(`✅ RESPONSE ${nameOf(request)} ${status} (${duration}ms)`, {
        'Response Headers:': headers,
        ...shownBody(data, 500),
      })
    },
    failed(request, { code, response, stack }) {
      const duration = since(request)
      print(`❌ ERROR ${nameOf(request)} (${duration}ms)`, {
        ...(response
          ? { 'Status:': response.status, 'Response Data:': masked(response.data) }
          : { 'No response received': code }),
        'Stack:': stack,
      })
    },
  }
  console.log('Requests are logged')
}

const nameOf = ({ method, url }: HttpRequest) => `${method} ${url || '/'}`

function print(title: string, lines: Record<string, unknown>) {
  console.groupCollapsed(title)
  for (const [label, value] of Object.entries(lines)) if (value !== undefined) console.log(label, value)
  console.log('Time:', new Date().toLocaleTimeString())
  console.groupEnd()
}

function shownHeaders({ headers }: HttpRequest) {
  // Works on a copy: the request that is sent keeps its header.
  const { Authorization, ...others } = { ...headers }
  return { ...others, ...(Authorization && { Authorization: maskedHeader(String(Authorization)) }) }
}

function maskedHeader(text: string) {
  try {
    return masked(JSON.parse(text))
  } catch {
    // A header that isn't JSON has no keys to go by, so nothing of it is shown.
    return '[Redacted]'
  }
}

function shownBody(data: unknown, longest: number): Record<string, unknown> {
  if (data === undefined || data === null || data === '') return {}
  // Forms and blobs come before the general case, since `JSON.stringify` would make `{}` of them.
  if (data instanceof FormData) {
    const entries = [...data].map(([key, value]) => ({
      key,
      value: value instanceof File ? `[File: ${value.name}]` : maskedText(value),
    }))
    return { 'Form data:': { type: 'FormData', entries: entries.length, data: entries } }
  }
  if (data instanceof Blob) return { 'Bytes:': { type: data.type, size: data.size } }
  const is_text = typeof data === 'string'
  const text = is_text ? maskedText(data) : JSON.stringify(masked(data))
  // `longest` holds for strings only; other data is measured as JSON against 1000. A string answer
  // of 600 characters shows its first 500 and the length 600.
  const limit = is_text ? longest : 1000
  if (text.length > limit)
    return { 'Data (truncated):': `${text.slice(0, limit)}...`, 'Length:': text.length }
  return is_text ? { 'Data (string):': text } : { 'Data:': masked(data) }
}

/** Bodies are sometimes JSON already. */
function maskedText(text: string) {
  try {
    return JSON.stringify(masked(JSON.parse(text)))
  } catch {
    return text
  }
}

/**
 * Builds a new value and leaves the given one as it is. A token keeps its first ten characters, to
 * tell logins apart: `longtoken-1234567890` becomes `longtoken-...`. An empty one shows as null,
 * and other secrets go entirely.
 */
function masked(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(masked)
  if (!value || typeof value !== 'object') return value
  return Object.fromEntries(
    Object.entries(value).map(([key, entry]) => {
      if (!secrets.includes(key)) return [key, masked(entry)]
      if (key !== 'token') return [key, '[Redacted]']
      return [key, entry ? `${String(entry).slice(0, 10)}...` : null]
    }),
  )
}
