import type { AxiosError, AxiosInstance, InternalAxiosRequestConfig } from 'axios'
import { toast } from '../toasts.ts'

type Logged = InternalAxiosRequestConfig & { _startTime?: number }

const secrets = ['token', '$password', 'new_password', 'general_password', 'signup_password', 'sessionID']
const in_headers = ['token', 'general_password', 'sessionID']

/** In debug mode, prints each request and what came of it to the console, without its secrets. */
export function setupRequestDebugLogger(http: AxiosInstance) {
  http.interceptors.request.use(
    (request: Logged) => {
      toast.log(nameOf(request), { delay: 3000 })
      request._startTime = Date.now()
      print(`🔵 REQUEST ${nameOf(request)}`, {
        'URL:': request.url,
        'Method:': methodOf(request),
        'Base URL:': request.baseURL,
        'Full URL:': fullAddress(request),
        'Query Params:': request.params,
        'Headers:': shownHeaders(request),
        ...shownBody(request.data, 200),
      })
      return request
    },
    (error) => {
      print('❌ REQUEST ERROR', { 'Error:': error, 'Message:': error?.message })
      return Promise.reject(error)
    },
  )

  http.interceptors.response.use(
    (answer) => {
      const duration = durationOf(answer.config)
      print(`✅ RESPONSE ${nameOf(answer.config)} ${answer.status}${inBrackets(duration)}`, {
        'Status:': `${answer.status} ${answer.statusText}`,
        'URL:': answer.config.url,
        'Response Headers:': answer.headers,
        ...shownBody(answer.data, 500),
        'Duration:': duration === undefined ? undefined : `${duration}ms`,
      })
      return answer
    },
    (error: AxiosError) => {
      const { config, response, request } = error
      const duration = durationOf(config)
      print(`❌ ERROR ${config ? nameOf(config) : 'GET Unknown'}${inBrackets(duration)}`, {
        'URL:': config?.url,
        'Method:': config && methodOf(config),
        ...(response
          ? {
              'Status:': `${response.status} ${response.statusText}`,
              'Response Headers:': response.headers,
              'Response Data:': masked(response.data),
            }
          : request
            ? { 'No response received': '', 'Request:': nameOf(config ?? {}) }
            : { 'Error Message:': error.message }),
        'Stack:': error.stack,
        'Duration:': duration === undefined ? undefined : `${duration}ms`,
      })
      return Promise.reject(error)
    },
  )

  console.log('Requests are logged')
}

type Request = Partial<Logged>

const methodOf = ({ method }: Request) => (method ?? 'get').toUpperCase()
const nameOf = (request: Request) => `${methodOf(request)} ${request.url || '/'}`
const durationOf = (request?: Logged) => request?._startTime && Date.now() - request._startTime
const inBrackets = (duration?: number) => (duration ? ` (${duration}ms)` : '')

function fullAddress({ url = '', baseURL = location.origin }: Request) {
  return url.startsWith('http') ? url : `${baseURL.replace(/\/+$/, '')}/${url.replace(/^\/+/, '')}`
}

function print(title: string, lines: Record<string, unknown>) {
  console.groupCollapsed(title)
  for (const [label, value] of Object.entries(lines)) if (value !== undefined) console.log(label, value)
  console.log('Time:', new Date().toLocaleTimeString())
  console.groupEnd()
}

function shownHeaders({ headers }: Request) {
  const { Authorization, ...others } = { ...headers }
  return { ...others, ...(Authorization && { Authorization: maskedHeader(String(Authorization)) }) }
}

function maskedHeader(text: string) {
  try {
    return masked(JSON.parse(text), in_headers)
  } catch {
    return '[Redacted]'
  }
}

function shownBody(data: unknown, longest: number): Record<string, unknown> {
  if (data === undefined || data === null || data === '') return {}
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

function masked(value: unknown, keys = secrets): unknown {
  if (Array.isArray(value)) return value.map((entry) => masked(entry, keys))
  if (!value || typeof value !== 'object') return value
  return Object.fromEntries(
    Object.entries(value).map(([key, entry]) => {
      if (!keys.includes(key)) return [key, masked(entry, keys)]
      if (key !== 'token') return [key, '[Redacted]']
      return [key, entry ? `${String(entry).slice(0, 10)}...` : null]
    }),
  )
}
