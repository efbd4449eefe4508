import type { ErrorRecord } from './errors.ts'
import type { ListChange } from './list-changes.ts'
import type { ContentPath, Fields, FileRecord, FolderRecord } from './records.ts'

/**
 * What only instance admins read, and people about themselves: where somebody works may be closed to others. The notices
 * that all hear leave it out.
 */
export const personal_fields = ['email', 'general_password', 'signup_password', 'projects_recently_edited']

/** What the server tells the clients that joined the room of a path. */
export interface ChangeNotices {
  folderCreated: { path_to_folder: ContentPath; path_to_type: ContentPath; meta: FolderRecord }
  folderUpdated: { path_to_folder: ContentPath; changed_data: Fields }
  /** Whoever had it open asks where it went: not everybody may know. */
  folderRemoved: { path_to_folder: ContentPath }
  fileCreated: { path_to_folder: ContentPath; meta: FileRecord }
  fileUpdated: {
    path_to_folder: ContentPath
    path_to_meta: ContentPath
    changed_data: Fields
    changed_list?: ListChange
  }
  fileRemoved: { path_to_folder: ContentPath; path_to_meta: ContentPath }
  filesRemoved: { path_to_folder: ContentPath; paths_to_meta: ContentPath[] }
}

/** What the server tells those who follow a task, in the room `task_<id>`. */
export interface TaskNotices {
  taskStatus: {
    task_id: string
    progress: number
    /** Others are made first. */
    is_waiting?: boolean
  }
  taskEnded: TaskEnd
}

export type TaskEnd =
  | { task_id: string; event: 'completed'; message: { file: FileRecord } }
  | { task_id: string; event: 'failed' | 'aborted'; message: { info: string } & ErrorRecord }

/** A connected browser window. */
export interface Presence {
  id: string
  meta: { user_agent?: string; token_path?: ContentPath; path?: string }
}

export interface PresenceNotices {
  userJoined: Presence
  userUpdated: { id: string; changed_data: { path?: string } }
  userLeft: string
}

export type RoomNotices = ChangeNotices & TaskNotices

/** With each folder and list the server says when it began to read it. A room that is joined later tells the rest. */
export const read_at_header = 'x-read-at'

/**
 * Each folder that leaves its place has a number. The server says with each folder up to which one it had `heard` when
 * it began to read it, and a client says the same of the folder that it means: another may have taken its path since.
 */
export const heard_header = 'x-heard'
export const known_folder_header = 'x-known-folder'

export interface KnownFolder {
  path: ContentPath
  heard: number
}

/** What the server tells whoever asks for a folder at a place that it left. */
export interface Moved {
  /** Without the new place for those who may not open it. */
  moved: { path_to_folder: ContentPath; moved_to?: ContentPath; heard: number }
}

/** The record that a socket presents when it connects. */
export interface SocketHandshake {
  sessionID?: string | null
  token?: string
  token_path?: ContentPath
  general_password?: string
  /** The page that the window shows. */
  path?: string
}

export interface JoinRoom {
  room: string
  token?: string
  token_path?: ContentPath
}

export interface ServerToClientEvents {
  session: (session: { sessionID: string; userID: string }) => void
  folderCreated: (notice: ChangeNotices['folderCreated']) => void
  folderUpdated: (notice: ChangeNotices['folderUpdated']) => void
  folderRemoved: (notice: ChangeNotices['folderRemoved']) => void
  fileCreated: (notice: ChangeNotices['fileCreated']) => void
  fileUpdated: (notice: ChangeNotices['fileUpdated']) => void
  fileRemoved: (notice: ChangeNotices['fileRemoved']) => void
  filesRemoved: (notice: ChangeNotices['filesRemoved']) => void
  taskStatus: (notice: TaskNotices['taskStatus']) => void
  taskEnded: (notice: TaskEnd) => void
  userJoined: (notice: Presence) => void
  userUpdated: (notice: PresenceNotices['userUpdated']) => void
  userLeft: (id: string) => void
  /** The window was taken out of a room that it may no longer hear. */
  roomClosed: (notice: { room: string }) => void
}

export interface ClientToServerEvents {
  /**
   * Whoever is admitted learns when the room last heard of a change, by the clock of `read_at_header`. A window that asks for
   * too much gets nothing.
   */
  joinRoom: (request: JoinRoom, joined?: (last_change: number | false | null) => void) => void
  leaveRoom: (request: { room: string }) => void
  /** Answers who is here by now; the notices tell the rest. */
  trackUsers: (told?: (users: Presence[]) => void) => void
  leaveUsers: () => void
}
