import type { RoomNotices } from '#common/notices.ts'

type Name = 'taskStatus' | 'taskEnded'
type Told = { [N in Name]: { name: N; notice: RoomNotices[N] } }[Name]

const kept_for = 10 * 60_000

/** The last that each task told, for those whose network brings them to its room late; its end for ten minutes. */
const last = new Map<string, Told>()

export function remember(room: string, told: Told) {
  if (last.get(room)?.name === 'taskEnded') return
  last.set(room, told)
  if (told.name === 'taskEnded') setTimeout(() => last.delete(room), kept_for).unref()
}

export const lastTold = (room: string): Told | undefined => last.get(room)
