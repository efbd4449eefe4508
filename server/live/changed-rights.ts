import type { ContentPath, Fields } from '#common/records.ts'
import { inBackground } from '../log/background.ts'
import { notices } from '../notices.ts'

const rights_fields = [
  ...['$status', '$admins', '$contributors'],
  ...['general_password', 'require_signup_to_contribute'],
]

/** Whether new fields of a folder may end somebody's rights. */
export const mayEndRights = (fields: Fields) => rights_fields.some((field) => field in fields)

/** Has those who are in a folder judged anew when its rights may have changed. */
export function onChangedRights(work: string, judge: (path_to_folder: ContentPath) => Promise<unknown>) {
  notices.on('folderUpdated', (room, { path_to_folder, changed_data }) => {
    if (room === path_to_folder && mayEndRights(changed_data)) inBackground(work, judge(path_to_folder))
  })
}
