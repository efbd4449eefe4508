import type { IncomingMessage } from 'node:http'
import type { ContentPath } from '#common/records.ts'
import { isRecord } from '../store/transfer/json.ts'
import { householdOf } from '../store/transfer/network.ts'
import { checkTokenValidity } from './tokens.ts'

/** What a client presents with each request and each socket; every field is its own claim, to be tested. */
export interface Credentials {
  /** Where it comes from, as the server sees it. */
  from: string
  general_password?: string
  token?: string
  token_path?: ContentPath
  sessionID?: string
}

export interface Caller extends Credentials {
  header: 'absent' | 'unreadable' | 'read'
  /** The account that is logged in: the one claim that was tested. */
  person?: ContentPath
}

export function callerOf(request: IncomingMessage): Caller {
  const text = request.headers.authorization
  const value = text === undefined ? undefined : recordIn(text)
  const credentials = credentialsOf(value, request)
  const header = text === undefined ? 'absent' : value ? 'read' : 'unreadable'
  return { header, ...credentials, person: personOf(credentials) }
}

function recordIn(text: string): unknown {
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : undefined
  } catch {
    return undefined
  }
}

/** No password or token is longer, and each connection keeps what it presents. */
const longest_claim = 1000

export function credentialsOf(value: unknown, request: IncomingMessage): Credentials {
  const credentials: Credentials = { from: householdOf(request) }
  if (!isRecord(value)) return credentials
  for (const name of ['general_password', 'token', 'token_path', 'sessionID'] as const) {
    const field = value[name]
    if (typeof field === 'string' && field && field.length <= longest_claim) credentials[name] = field
  }
  return credentials
}

/** The account that the token logs in, if it does. */
export function personOf({ token, token_path }: Credentials): ContentPath | undefined {
  if (!token || !token_path) return
  try {
    checkTokenValidity({ token, token_path, purpose: 'auth' })
    return token_path
  } catch {
    return
  }
}
