import type { RoomNotices, TaskEnd } from '#common/notices.ts'

type Name = 'taskStatus' | 'taskEnded'
type Told = { [N in Name]: { name: N; notice: RoomNotices[N] } }[Name]

const kept_for = 10 * 60_000

/** The last that each task told, for those whose network brings them to its room late; its end for ten minutes. */
const last = new Map<string, Told>()

export function remember(room: string, told: Told) {
  if (last.get(room)?.name === 'taskEnded') return
  if (told.name === 'taskStatus') return void last.set(room, told)
  last.set(room, { ...told, notice: inShort(told.notice) })
  setTimeout(() => last.delete(room), kept_for).unref()
}

/** Letters of why something failed, and of each field of what was made. */
const longest = { info: 1000, field: 5000 }

/**
 * In those minutes somebody may have thousands of tasks end, each with megabytes of words: who comes late reads these in the
 * file itself.
 */
function inShort(notice: TaskEnd): TaskEnd {
  const text = JSON.stringify(notice, (name, value) => {
    if (name === 'info') return String(value).slice(0, longest.info)
    const is_short = () => (JSON.stringify(value)?.length ?? 0) <= longest.field
    return ['', 'message', 'file'].includes(name) || is_short() ? value : undefined
  })
  // a piece of a long text would keep all of it
  return JSON.parse(text)
}

export const lastTold = (room: string): Told | undefined => last.get(room)
