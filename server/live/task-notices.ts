import type { RoomNotices } from '#common/notices.ts'

type Name = 'taskStatus' | 'taskEnded'
type Told = { [N in Name]: { name: N; notice: RoomNotices[N] } }[Name]

const kept_for = 10 * 60_000

/** The last that each task told, for those whose network brings them to its room late. */
const last = new Map<string, Told & { forget: NodeJS.Timeout }>()

export function remember(room: string, told: Told) {
  const before = last.get(room)
  if (before?.name === 'taskEnded') return
  clearTimeout(before?.forget)
  last.set(room, { ...told, forget: setTimeout(() => last.delete(room), kept_for).unref() })
}

export const lastTold = (room: string): Told | undefined => last.get(room)
