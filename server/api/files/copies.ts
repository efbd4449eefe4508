import { CodedError } from '#common/errors.ts'
import { joinPath } from '#common/paths.ts'
import { admits, may } from '../../rights/allow.ts'
import { own_fields } from '../../rights/shown.ts'
import * as store from '../../store/file.ts'
import { followFolders } from '../../store/folder.ts'
import { action, named } from '../handling/action.ts'
import { signed, unsigned } from './messages.ts'
import { asRecord } from '../handling/router.ts'
import { tellFileArrived } from '../handling/tell.ts'

/** Whoever may read a file may copy it to where they contribute. */
export const copyFile = action({
  event: 'copy_file',
  about: named('path_to_folder', 'meta_filename'),
  failure: ({ place }) => `Failed to copy file ${place.meta_filename} from ${place.path_to_folder}`,
  async run({ place, caller: { person }, body }) {
    const { path_to_folder, path_to_meta, meta_filename } = place
    const path_to_destination_folder = String(body.path_to_destination_folder || path_to_folder)
    if (!(await may('contribute', { path_to_folder: path_to_destination_folder, person })))
      throw new CodedError('not_allowed_to_copy_to_folder')
    const signature = signed(path_to_destination_folder, person)
    const new_meta = { ...unsigned(path_to_destination_folder, asRecord(body.new_meta)), ...signature }
    const folders = followFolders()
    const copied = await store.copyFile({
      path_to_meta,
      path_to_destination_folder,
      new_meta,
      // a copy appears before it has its new fields, and must not speak for somebody else meanwhile
      left_out: [...own_fields, ...Object.keys(signature)],
      admit: admits('contribute', person),
    })
    return {
      answer: { meta_filename: copied },
      details: { path_to_folder, path_to_destination_folder, meta_filename },
      afterwards: () => tellFileArrived(joinPath(path_to_destination_folder, copied), folders),
    }
  },
})
