/*
 * Shows the bin of a type, restores a folder from it and removes a folder that lies in it. Only a
 * restored folder is announced, under the path that the store returns for it.
 */
import { admits } from '../../rights/allow.ts'
import * as store from '../../store/folder.ts'
import { binOf } from '../../store/paths.ts'
import { action, named } from '../handling/action.ts'
import { showBin } from '../handling/bin-pictures.ts'
import { tellFolderCreated } from '../handling/tell.ts'

export const getFolderBin = action({
  event: 'get_folder_bin',
  about: named('path_to_type'),
  failure: ({ place }) => `Failed to get bin content for ${place.path_to_type}`,
  run(call) {
    const { path_to_type } = call.place
    return showBin(call, binOf(path_to_type), () => store.getFolderBinContent({ path_to_type }))
  },
})

export const restoreFolderFromBin = action({
  event: 'restore_folder_from_bin',
  about: named('path_to_folder_in_bin'),
  failure: () => 'Failed to restore from bin',
  async run(call) {
    const { path_to_folder, path_to_folder_in_bin } = call.place
    // Ignores whatever the store passes in: what counts is the admin right on path_to_folder, not
    // on the path in the bin. The check runs when the store calls it, not when this line is
    // reached.
    const admit = () => admits('admin', call.caller)(path_to_folder)
    const restored_folder_path = await store.restoreFromBin({ path_to_folder_in_bin, admit })
    return {
      answer: { restored_folder_path },
      details: { path_to_folder_in_bin, restored_folder_path },
      afterwards: () => tellFolderCreated(restored_folder_path),
    }
  },
})

export const removeBinFolder = action({
  event: 'remove_bin_folder',
  about: named('path_to_folder_in_bin'),
  failure: () => 'Failed to remove bin folder',
  async run({ place: { path_to_folder_in_bin } }) {
    await store.removeBinFolder({ path_to_folder_in_bin })
    return { answer: { status: 'ok' } }
  },
})
