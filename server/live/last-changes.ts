import { moment } from '../notices.ts'

/** When each room last heard of a change, the latest at the end. */
const changes = new Map<string, number>()
const kept = 10_000

/** Nothing is known of what happened before: this start of the server, or the oldest change that was kept. */
let known_since = moment()

export function noteChange(room: string) {
  changes.delete(room)
  changes.set(room, moment())
  if (changes.size <= kept) return
  const [oldest, time] = changes.entries().next().value!
  changes.delete(oldest)
  known_since = time
}

export const lastChangeOf = (room: string): number => changes.get(room) ?? known_since
