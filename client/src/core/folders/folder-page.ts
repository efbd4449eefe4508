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

interface Departure {
  /** Whether only one above it was moved or removed. */
  is_above: boolean
  /** Where it goes on, when it was moved. */
  moved_to?: ContentPath
  /** It moved to where this person may not see it. */
  is_hidden?: boolean
}

/** Hears when a folder leaves, each time from where it is by then: its screen may have stayed when it moved before. */
export function onDeparture(
  { path, folder }: { path: ContentPath; folder: Ref<FolderRecord | undefined> },
  tell: (departure: Departure) => void,
) {
  let place: ContentPath | undefined = api.placeNow(path)
  let since = api.knownFolder(place)?.heard ?? 0
  onHub(
    'folder.removed',
    ({ path: left, moved_to, is_hidden, until = since, since: moved_since = since }) => {
      // another one may have left that was there before
      if (!place || !isWithin(place, left) || since > until) return
      // also an old link leads to where the folder went
      if (!folder.value && !moved_to) return
      const is_above = place !== left
      place = moved_to && movedAlong(place, left, moved_to)
      since = moved_since
      tell({ is_above, moved_to: place, is_hidden })
    },
  )
}

/** A page that shows a folder: reports it, names the window after it, and tells when it or one above it is removed. */
export function useFolderPage({
  path,
  folder,
  onRemoved,
}: {
  path: ContentPath
  folder: Ref<FolderRecord | undefined>
  onRemoved: (departure: Departure) => void
}) {
  reportPage(path)
  watch(
    () => folder.value?.title ?? folder.value?.name,
    (name) => name && updateDocumentTitle(name),
  )
  onDeparture({ path, folder }, onRemoved)
}
