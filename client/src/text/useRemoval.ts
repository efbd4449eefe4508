import { isWithin, parentPath } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { hub, onHub } from '@/core/hub.ts'
import { t } from '@/core/i18n/index.ts'
import { toast } from '@/core/telling/toasts.ts'

/** What was removed from this page a moment ago. A text may have left the screen before its file went. */
const removed_here = new Set<ContentPath>()
function remember(path: ContentPath) {
  removed_here.add(path)
  setTimeout(() => removed_here.delete(path), 5000)
}
hub.on('hooks.deleteItem', ({ path }) => remember(path))
hub.on('hooks.deleteItems', ({ path, success }) => success.forEach((name) => remember(`${path}/${name}`)))

/** Tells whether the file or folder of a text was removed since somebody began to edit it. */
export function useRemoval(path: () => string | undefined) {
  let was_listed = false
  let is_removed = false

  function isListed() {
    const folder = api.store[parentPath(path() ?? '')]
    return !Array.isArray(folder) && Boolean(folder?.$files?.some(({ $path }) => $path === path()))
  }
  const hasFolder = () => Boolean(api.store[parentPath(path() ?? '')])
  const isIn = (removed: string) => isWithin(path() ?? '', removed)
  const isOwnDoing = () => [...removed_here].some(isIn)

  onHub('folder.removed', ({ path, moved_to }) => {
    if (isIn(path) && !moved_to) is_removed = true
  })
  onHub('hooks.deleteItem', () => (is_removed ||= isOwnDoing()))
  onHub('hooks.deleteItems', () => (is_removed ||= isOwnDoing()))

  return {
    watch: () => (was_listed = isListed()),
    isGone: () => is_removed || (was_listed && hasFolder() && !isListed()),

    /** The server said so. Whoever removed it themselves knows, as soon as their request is answered. */
    note() {
      is_removed = true
      setTimeout(() => isOwnDoing() || toast.error(t('text_was_removed')), 500)
    },
  }
}
