import { EventEmitter } from 'node:events'
import type { PresenceNotices, RoomNotices } from '#common/notices.ts'
import type { ContentPath } from '#common/records.ts'
import { dev } from './log/dev-log.ts'

type Events = {
  [Name in keyof RoomNotices]: [room: string, notice: RoomNotices[Name]]
} & { [Name in keyof PresenceNotices]: [notice: PresenceNotices[Name]] } & {
  /** Whoever keeps a connection looks whether its login still holds. An account is named that shuts all others out. */
  loginsEnded: [account?: ContentPath]
  /** With everything in it. Others hear of a removal, and ask where it went: not everybody may know. */
  folderMoved: [from: ContentPath, to: ContentPath]
  /** What people write together is about to be stored. The server may end before anybody hears that it is. */
  textComes: [path_to_meta: ContentPath, text: string]
  /** Whoever writes a text sees all that was stored of it, except what comes from elsewhere. */
  textStored: [path_to_meta: ContentPath, text: string, is_shared: boolean]
  restartApp: []
}

/** Milliseconds by a clock that never goes back while the server runs. */
export const moment = () => performance.timeOrigin + performance.now()

/** The bus between those who change something and those who pass it on. */
export const notices = new EventEmitter<Events>()
const emit = notices.emit.bind(notices)
notices.emit = (event, ...about) => {
  const [path, data] = about as unknown[]
  dev.logfunction({ event, path, data })
  return emit(event, ...about)
}
notices.setMaxListeners(0)
