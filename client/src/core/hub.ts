import mitt from 'mitt'
import { onScopeDispose } from 'vue'
import type { ContentPath, FileRecord, FolderRecord, MediaType } from '#common/records.ts'
import type { TaskEnd, TaskNotices } from '#common/notices.ts'
import type { ErrorCode } from '#common/errors.ts'

interface Departure {
  path: ContentPath
  moved_to?: ContentPath
  /** It moved to where this person may not see it. */
  is_hidden?: boolean
  /** Up to which number of departures it was known there: whoever knows one there since a later one means another. */
  until?: number
  /** The number since which it is at its new place. */
  since?: number
}

interface Changed {
  path: ContentPath
}

interface ChangedSeveral extends Changed {
  success: string[]
  failed: { meta_filename: string; code: ErrorCode }[]
}

/** What components that don't contain each other tell one another: each name with its payload. */
export interface HubEvents {
  'app.prompt_general_password': void
  /** This browser changed the password of the instance, and knows the new one. */
  'app.password_changed': void
  /** Somebody without an account wants to write where only accounts may. */
  'app.account_needed': void
  'app.notify_error': ErrorCode
  /** The server takes the login of this page no more, without the person having logged out here. */
  'app.login_ended': { token_path: ContentPath }
  /** After that, somebody has logged in in another window of this browser. */
  'app.login_came_back': void

  'part.missing': void

  'socketio.connect': { socketid?: string }
  'socketio.disconnect': string
  'socketio.connect_error': Error

  /** The server refused a room, or tells this page nothing more from it. */
  'room.closed': { room: string }
  /** A folder or list that this page held may not be seen any more. */
  'folder.closed': { path: ContentPath; code: ErrorCode }
  /** A folder has come or changed; told by the rooms of lists also for folders that this page doesn't hold. */
  'folder.changed': { path: ContentPath }
  'folder.removed': Departure
  /**
   * The same of one that no screen shows, so that whichever opens at the path means another. `heard`: this page may know
   * another one there from now on, and had heard that much of the former one (`KnownFolder`).
   */
  'folder.left': Departure & { heard?: number }
  'file.created': { meta: FileRecord }

  'task.started': { task_id: string; instructions: Record<string, unknown> }
  'task.status': TaskNotices['taskStatus']
  'task.ended': TaskEnd

  'hooks.createFolder': Changed
  'hooks.importFolder': Changed
  'hooks.copyFolder': Changed & { moved_to?: ContentPath }
  'hooks.remixFolder': Changed
  'hooks.updateMeta': Changed
  'hooks.updateCover': Changed
  'hooks.deleteItem': Changed
  'hooks.deleteItems': ChangedSeveral
  'hooks.uploadFile': Changed
  'hooks.copyFile': Changed
  'hooks.regenerateThumbs': Changed
  'hooks.exportFolder': Changed
  'hooks.optimizeFile': Changed
  'hooks.generatePreviewForPublication': Changed
  'hooks.downloadFolder': Changed

  'received.space': FolderRecord | undefined
  'received.project': FolderRecord | undefined
  'received.author': FolderRecord | undefined

  'toolbar.openCredits': void
  'modal.is_opened': void
  'modal.is_closed': void

  /** A film or sound is being recorded; it ends with the next event, and another screen may ask it to. */
  'capture.isRecording': 'video' | 'audio'
  'capture.isRecordingStopped': void
  'capture.stopRecording': void

  'pane.animate': string
  'pane.replacePane': { type: string; [field: string]: unknown }
  'make.open': string
  'publication.settings.toggle': void
  'publication.settings.close': void
  /** `drag` tells one drag from the others until its media is stored. */
  'dragfile.start': { media_type?: MediaType; drag: symbol }
  'dragfile.end': void
  'dragfile.success': { drag: symbol }

  'publication.togglePage': string
  'module.setActive': ContentPath | false
  'module.open_remove_modal': void
  'module.text_editing_enabled': { $toolbar: HTMLElement; $tooltip: HTMLElement }
  'module.text_editing_disabled': void
  [pan_to: `module.panTo.${string}`]: void
  /** A point of the canvas, in its own pixels. */
  'panzoom.panTo': { x: number; y: number }

  /** Something in it has to be mended. */
  'edition.editChapter': string
  /** The book goes to a chapter. */
  'edition.zoomToSection': string

  'publication.map.openPin': ContentPath
  'publication.map.click': { longitude: number; latitude: number }
  'publication.map.disableTools': void

  [enable_edit: `module.enable_edit.${string}`]: void
  [duplicate: `module.duplicate.${string}`]: void
  [remove: `module.remove.${string}`]: void
  [scroll_to: `publication.story.scrollTo.${ContentPath}`]: ScrollBehavior | ScrollIntoViewOptions | undefined

  [enable_editor: `media.enableEditor.${ContentPath}`]: void
  [disable_editor: `media.disableEditor.${ContentPath}`]: void
}

/** One channel for the whole page: listeners run at once, in the order in which they came. */
export const hub = mitt<Pick<HubEvents, keyof HubEvents>>()
export type Hub = typeof hub

/** Listens for as long as the component lives. */
export function onHub<Name extends keyof HubEvents>(
  name: Name,
  listener: (payload: HubEvents[Name]) => void,
) {
  hub.on(name, listener)
  onScopeDispose(() => hub.off(name, listener))
}
