import { parentPath } from '#common/paths.ts'
import type { ContentPath, FileRecord } from '#common/records.ts'
import { app_infos } from '../page/app-infos.ts'
import { canLoggedinContributeToFolder, canLoggedinSeeFolder, getFromCache } from '../rights.ts'

/** Pages exported as files have no server that would do anything. */
const folderAt = (path: ContentPath) => (app_infos.page_is_standalone_html ? undefined : getFromCache(path))

/** Whether one may have several files of a folder packed. */
export function canDownloadFrom(path: ContentPath): boolean {
  const folder = folderAt(path)
  return folder !== undefined && canLoggedinSeeFolder({ folder })
}

/** Whether one may have a media converted, or its preview made anew. */
export function canChangeMedia({ $path }: FileRecord): boolean {
  const folder = folderAt(parentPath($path))
  return folder !== undefined && canLoggedinContributeToFolder({ folder })
}
