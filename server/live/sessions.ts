import { randomBytes } from 'node:crypto'
import { dev } from '../log/dev-log.ts'
import { allowance } from '../rights/allowance.ts'

/** More browsers than any school has; beyond it the oldest that are gone are forgotten. */
const most_sessions = 20_000

/** From each browser's session to the ids of its connected windows. */
const sessions = new Map<string, Set<string>>()

/** Whoever opened thousands would have those of all others forgotten: further ones aren't kept. */
const newcomers = allowance({ free: 5000, pause: 60_000 })

/** Keeps a session that this run gave out; nobody chooses their own. */
export function getOrCreate(sessionID: string | undefined, household: string): string {
  if (sessionID && sessions.has(sessionID)) return sessionID
  dev.logverbose('session not found/does not exists, creating new one')
  const created = `_users/${randomBytes(8).toString('hex')}`
  if (!newcomers.take(household)) return created
  if (sessions.size >= most_sessions) {
    for (const [id, userIDs] of sessions) {
      if (userIDs.size > 0) continue
      sessions.delete(id)
      break
    }
  }
  sessions.set(created, new Set())
  return created
}

export const findSession = (sessionID: string) => sessions.get(sessionID)

export function addSocketConnection(sessionID: string, userID: string) {
  sessions.get(sessionID)?.add(userID)
}

export function removeSocketConnection(sessionID: string, userID: string) {
  sessions.get(sessionID)?.delete(userID)
}

export const isUserInSession = (sessionID: string, userID: string) =>
  sessions.get(sessionID)?.has(userID) ?? false
