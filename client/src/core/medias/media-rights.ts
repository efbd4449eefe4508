import { computed, shallowRef, watch } from 'vue'
import { parentPath } from '#common/paths.ts'
import type { ContentPath, FileRecord, FolderRecord } from '#common/records.ts'
import { api } from '../api.ts'
import { app_infos } from '../page/app-infos.ts'
import { is_captured } from '../page/publication-ready.ts'
import { canLoggedinContributeToFolder, canLoggedinSeeFolder, getFromCache } from '../rights.ts'

/** Pages exported as files have no server that would do anything. */
const folderAt = (path: ContentPath) => (app_infos.page_is_standalone_html ? undefined : getFromCache(path))

/** Whether one may have several files of a folder packed. */
export function canDownloadFrom(path: ContentPath): boolean {
  const folder = folderAt(path)
  return folder !== undefined && canLoggedinSeeFolder({ folder })
}

/** The same where the page may not hold the folder, as at the public address of a publication. */
export function useDownloadRight(path: () => ContentPath | undefined) {
  const asked = shallowRef<FolderRecord>()
  watch(
    path,
    async (wanted) => {
      asked.value = undefined
      // The password would be asked for, over a page that can be read without it.
      if (!wanted || getFromCache(wanted) || app_infos.instance_meta.has_general_password) return
      if (app_infos.page_is_standalone_html || is_captured) return
      const folder = await api.getFolder({ path: wanted, no_files: true }).catch(() => undefined)
      if (path() === wanted) asked.value = folder
    },
    { immediate: true },
  )
  return computed(() => {
    const wanted = path()
    if (!wanted) return false
    return canDownloadFrom(wanted) || Boolean(asked.value && canLoggedinSeeFolder({ folder: asked.value }))
  })
}

/** Whether one may have a media converted, or its preview made anew. */
export function canChangeMedia({ $path }: FileRecord): boolean {
  const folder = folderAt(parentPath($path))
  return folder !== undefined && canLoggedinContributeToFolder({ folder })
}
