import type { ContentPath } from '#common/records.ts'
import { ROOT } from '#common/paths.ts'
import type { Hub } from '../hub.ts'
import type { FolderStore } from '../live/folder-store.ts'
import type { Http, HttpAnswer } from './http.ts'
import type { Login } from './login.ts'

/** What the families of requests share. */
export interface Context {
  http: Http
  hub: Hub
  login: Login
  store: FolderStore
  /** Waits for an answer; a failure throws the error record. */
  answered: <Data>(request: Promise<HttpAnswer<Data>>) => Promise<HttpAnswer<Data>>
  /** The same, for those who only want the answer's data. */
  ask: <Data>(request: Promise<HttpAnswer<Data>>) => Promise<Data>
}

/**
 * The address of a folder or file below the API's base. The root folder is the base itself. Archives bring files whose
 * names mean something else in an address: whoever removed `?a.jpg` would remove its whole project.
 */
export function address(path: ContentPath) {
  const trimmed = path.replace(/^\/+/, '').replace(/[%?#]/g, encodeURIComponent)
  return trimmed === ROOT ? '' : trimmed
}

/** The API takes no longer lists of names than this. */
const LONGEST_BATCH = 100

export function inBatches<T>(list: T[]): T[][] {
  const starts = Array.from({ length: Math.ceil(list.length / LONGEST_BATCH) }, (_, i) => i * LONGEST_BATCH)
  return starts.map((start) => list.slice(start, start + LONGEST_BATCH))
}
