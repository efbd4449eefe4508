import { watch, type Ref } from 'vue'
import type { ContentPath, FolderRecord } from '#common/records.ts'
import { isWithin, movedAlong } from '#common/paths.ts'
import { api } from '../api.ts'
import { onHub } from '../hub.ts'
import { updateDocumentTitle } from '../page/page-title.ts'

/** Tells the others which page this device shows. */
export function reportPage(path: ContentPath | '/' | '404') {
  api.updateSelfPath(path).catch(() => console.warn('the others do not know this page'))
}

/** A page that shows a folder: reports it, names the window after it, and tells when it or one above it is removed. */
export function useFolderPage({
  path,
  folder,
  onRemoved,
}: {
  path: ContentPath
  folder: Ref<FolderRecord | undefined>
  /** A folder that was moved goes on at the given path. */
  onRemoved: (removed: ContentPath, goes_on_at?: ContentPath, is_hidden?: boolean) => void
}) {
  reportPage(path)
  watch(
    () => folder.value?.title ?? folder.value?.name,
    (name) => name && updateDocumentTitle(name),
  )
  // The notice comes once for the folder's room and once for the room of its list.
  let is_removed = false
  const since = api.knownFolder(path)?.heard ?? 0
  onHub('folder.removed', (removed) => {
    // Also an old link leads to where the folder went.
    if (is_removed || !isWithin(path, removed.path)) return
    // another one left that was there before
    if (since > (removed.until ?? since)) return
    if (!folder.value && !removed.moved_to) return
    is_removed = true
    const goes_on_at = removed.moved_to && movedAlong(path, removed.path, removed.moved_to)
    onRemoved(removed.path, goes_on_at, removed.is_hidden)
  })
}
