import { parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { cache } from './memory.ts'

export const folderKey = (path_to_folder: ContentPath) =>
  path_to_folder === ROOT ? 'global_settings' : path_to_folder

/** To be called after each change of a folder's own fields or cover. */
export const forgetFolder = (path_to_folder: ContentPath) => cache.delete({ key: folderKey(path_to_folder) })

/** To be called when a folder came or went, with everything in it. */
export const forgetTree = (path_to_folder: ContentPath) => cache.deleteBelow({ path: path_to_folder })

/** To be called after each change of a file. Its folder may show it as its preview. */
export function forgetFile(path_to_meta: ContentPath) {
  cache.delete({ key: path_to_meta })
  forgetFolder(parentPath(path_to_meta))
}
