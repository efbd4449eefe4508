import { EventEmitter } from 'node:events'
import type { PresenceNotices, RoomNotices } from '#common/notices.ts'

type Events = {
  [Name in keyof RoomNotices]: [room: string, notice: RoomNotices[Name]]
} & { [Name in keyof PresenceNotices]: [notice: PresenceNotices[Name]] } & { restartApp: [] }

/** The bus between those who change something and those who pass it on. */
export const notices = new EventEmitter<Events>()
notices.setMaxListeners(0)
