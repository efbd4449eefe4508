import { ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { inBackground } from '../log/background.ts'
import { notices } from '../notices.ts'

const rights_fields = ['$status', '$admins', '$contributors']

/**
 * Has those who are in a folder judged anew when its rights may have changed. Any change of the root counts: a new
 * instance password is no part of a notice.
 */
export function onChangedRights(work: string, judge: (path_to_folder: ContentPath) => Promise<unknown>) {
  notices.on('folderUpdated', (room, { path_to_folder, changed_data }) => {
    const rights_changed = path_to_folder === ROOT || rights_fields.some((field) => field in changed_data)
    if (room === path_to_folder && rights_changed) inBackground(work, judge(path_to_folder))
  })
}
