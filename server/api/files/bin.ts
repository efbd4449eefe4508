/*
 * Answers requests to list a folder's bin, to restore a file from it and to remove one. Restoring
 * and removing hand the store an admin check as `admit` instead of making it here. The listing
 * passes its reading to `showBin` as a function, along with the path of the bin.
 */
import { joinPath } from '#common/paths.ts'
import { admits } from '../../rights/allow.ts'
import * as store from '../../store/file.ts'
import { followFolders } from '../../store/folder.ts'
import { binOf } from '../../store/paths.ts'
import { action, named } from '../handling/action.ts'
import { showBin } from '../handling/bin-pictures.ts'
import { tellFileArrived } from '../handling/tell.ts'

export const getFilesBin = action({
  event: 'get_files_bin',
  about: named('path_to_folder'),
  failure: ({ place }) => `Failed to get files bin content for ${place.path_to_folder}`,
  run(call) {
    const { path_to_folder } = call.place
    return showBin(call, binOf(path_to_folder), () => store.getFilesBin({ path_to_folder }))
  },
})

export const restoreFileFromBin = action({
  event: 'restore_file_from_bin',
  about: named('path_to_folder', 'meta_filename'),
  failure: () => 'Failed to restore file from bin',
  async run({ place: { path_to_folder, meta_filename }, caller }) {
    // Begun before the restore, so that the notice afterwards can still find the folder if it
    // moves meanwhile.
    const folders = followFolders()
    const restored_file_path = await store.restoreFileFromBin({
      path_to_folder,
      meta_filename,
      admit: admits('admin', caller),
    })
    return {
      answer: { restored_file_path },
      details: { path_to_folder, meta_filename, restored_file_path },
      // The store's path is relative to the folder, so the two are joined before others are told.
      afterwards: () => tellFileArrived(joinPath(path_to_folder, restored_file_path), folders),
    }
  },
})

export const removeBinFile = action({
  event: 'remove_bin_file',
  about: named('path_to_folder', 'meta_filename'),
  failure: () => 'Failed to remove bin file',
  async run({ place: { path_to_folder, meta_filename }, caller }) {
    await store.removeBinFile({ path_to_folder, meta_filename, admit: admits('admin', caller) })
    return { answer: { status: 'ok' } }
  },
})
