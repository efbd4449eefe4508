import { CodedError } from '#common/errors.ts'
import { joinPath, parentPath } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { may } from '../../rights/allow.ts'
import { own_fields, shownTo } from '../../rights/shown.ts'
import * as store from '../../store/file.ts'
import { followFolders, type Followed } from '../../store/folder.ts'
import { binOf } from '../../store/paths.ts'
import { action, named } from '../handling/action.ts'
import { withOpenPictures } from '../handling/bin-pictures.ts'
import { signed, unsigned } from './messages.ts'
import { asRecord } from '../handling/router.ts'
import { tellFileCreated } from '../handling/tell.ts'

/** Tells of a new file where it is by now: its folder may have moved since `folders` are followed. */
async function tellCopied(path_to_meta: ContentPath, folders: Followed) {
  const file = await store.getFileWhereItIs(folders, path_to_meta)
  tellFileCreated(parentPath(file.$path), file)
}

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
    const new_meta = {
      ...unsigned(path_to_destination_folder, asRecord(body.new_meta)),
      ...signed(path_to_destination_folder, person),
    }
    const folders = followFolders()
    const copied = await store.copyFile({
      path_to_meta,
      path_to_destination_folder,
      new_meta,
      left_out: own_fields,
    })
    return {
      answer: { meta_filename: copied },
      details: { path_to_folder, path_to_destination_folder, meta_filename },
      afterwards: () => tellCopied(joinPath(path_to_destination_folder, copied), folders),
    }
  },
})

export const getFilesBin = action({
  event: 'get_files_bin',
  about: named('path_to_folder'),
  failure: ({ place }) => `Failed to get files bin content for ${place.path_to_folder}`,
  async run({ place: { path_to_folder }, caller }) {
    const { items, ...bin } = await store.getFilesBin({ path_to_folder })
    const shown = await shownTo(caller.person, items)
    return { answer: { ...bin, items: withOpenPictures(binOf(path_to_folder), shown) } }
  },
})

export const restoreFileFromBin = action({
  event: 'restore_file_from_bin',
  about: named('path_to_folder', 'meta_filename'),
  failure: () => 'Failed to restore file from bin',
  async run({ place: { path_to_folder, meta_filename } }) {
    const folders = followFolders()
    const restored_file_path = await store.restoreFileFromBin({ path_to_folder, meta_filename })
    return {
      answer: { restored_file_path },
      details: { path_to_folder, meta_filename, restored_file_path },
      afterwards: () => tellCopied(joinPath(path_to_folder, restored_file_path), folders),
    }
  },
})

export const removeBinFile = action({
  event: 'remove_bin_file',
  about: named('path_to_folder', 'meta_filename'),
  failure: () => 'Failed to remove bin file',
  async run({ place: { path_to_folder, meta_filename } }) {
    await store.removeBinFile({ path_to_folder, meta_filename })
    return { answer: { status: 'ok' } }
  },
})
