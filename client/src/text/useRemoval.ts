import { isWithin, parentPath } from '#common/paths.ts'
import { api } from '@/core/api.ts'
import { onHub } from '@/core/hub.ts'
import { t } from '@/core/i18n/index.ts'
import { toast } from '@/core/toasts.ts'

/** Tells whether the file or folder of a text was removed since somebody began to edit it. */
export function useRemoval(path: () => string | undefined) {
  let was_listed = false
  let is_removed = false
  let is_own_doing = false

  function isListed() {
    const folder = api.store[parentPath(path() ?? '')]
    return !Array.isArray(folder) && Boolean(folder?.$files?.some(({ $path }) => $path === path()))
  }
  const hasFolder = () => Boolean(api.store[parentPath(path() ?? '')])
  const isIn = (removed: string) => isWithin(path() ?? '', removed)

  onHub('folder.removed', ({ path, moved_to }) => {
    if (isIn(path) && !moved_to) is_removed = true
  })
  onHub('hooks.deleteItem', ({ path }) => {
    if (isIn(path)) is_removed = is_own_doing = true
  })

  onHub('hooks.deleteItems', ({ path, success }) => {
    if (success.some((name) => isIn(`${path}/${name}`))) is_removed = is_own_doing = true
  })

  return {
    watch: () => (was_listed = isListed()),
    isGone: () => is_removed || (was_listed && hasFolder() && !isListed()),

    /** The server said so. Whoever removed it themselves knows, as soon as their request is answered. */
    note() {
      is_removed = true
      setTimeout(() => is_own_doing || toast.error(t('text_was_removed')), 500)
    },
  }
}
