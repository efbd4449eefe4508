import { EventEmitter } from 'node:events'
import type { PresenceNotices, RoomNotices } from '#common/notices.ts'
import type { ContentPath } from '#common/records.ts'
import { dev } from './log/dev-log.ts'

type Events = {
  [Name in keyof RoomNotices]: [room: string, notice: RoomNotices[Name]]
} & { [Name in keyof PresenceNotices]: [notice: PresenceNotices[Name]] } & {
  /** Whoever keeps a connection looks whether its login still holds. An account is named that shuts all others out. */
  loginsEnded: [account?: ContentPath]
  /** Somebody may have lost a right in a folder, and in what it holds. */
  rightsEnded: [path_to_folder: ContentPath]
  /**
   * With everything in it, to where people find it or to nowhere, and before another one can have its address. Others hear of a
   * removal, and ask where it went: not everybody may know.
   */
  folderLeft: [from: ContentPath, to?: ContentPath]
  /** A folder is about to be at this address. Whoever is still busy with a former one there has no business in it. */
  folderArrives: [path_to_folder: ContentPath]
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
