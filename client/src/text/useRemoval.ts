import { parentPath } from '#common/paths.ts'
import { api } from '@/core/api.ts'
import { onHub } from '@/core/hub.ts'

/** Tells whether the file or folder of a text was removed since somebody began to edit it. */
export function useRemoval(path: () => string | undefined) {
  let was_listed = false
  let is_removed = false

  function isListed() {
    const folder = api.store[parentPath(path() ?? '')]
    return !Array.isArray(folder) && Boolean(folder?.$files?.some(({ $path }) => $path === path()))
  }
  const hasFolder = () => Boolean(api.store[parentPath(path() ?? '')])

  function noteRemoval({ path: removed }: { path: string }) {
    if (path() === removed || path()?.startsWith(`${removed}/`)) is_removed = true
  }
  onHub('folder.removed', noteRemoval)
  onHub('hooks.deleteItem', noteRemoval)

  return {
    watch: () => (was_listed = isListed()),
    note: () => (is_removed = true),
    isGone: () => is_removed || (was_listed && hasFolder() && !isListed()),
  }
}
