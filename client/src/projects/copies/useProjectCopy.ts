/*
 * Sends a copy, move or remix of a project and, where the answer is lost, waits for the new folder
 * to show up in the live list of the destination. `copyProject` first looks whether the title is
 * there, then calls `send`, and passes a lost answer on to `appeared`. That resolves with the path
 * of the folder of this title, or rejects with the first error once the minutes are over.
 */
import { watch } from 'vue'
import { codeOf } from '#common/errors.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { useLiveFolders } from '@/core/folders/live-folders.ts'
import { setDefaultContentAdmins } from '@/core/rights.ts'

export type CopyMode = 'duplicate' | 'move' | 'remix'

/** What a cut answer looks like: no word of the server's own. */
const lost = ['ERR_NETWORK', 'ERR_BAD_RESPONSE', 'ECONNABORTED']
const MOST_MINUTES = 5

/**
 * Copies, moves or remixes a project. Some proxies cut an answer that takes long: then the notice of the new project
 * counts as one, since titles are unique within a space.
 */
export function useProjectCopy(destination: () => ContentPath) {
  const { folders } = useLiveFolders(destination)
  const titled = (title: string) => folders.value?.find((folder) => folder.title === title)?.$path

  async function copyProject({ path, title, mode }: { path: ContentPath; title: string; mode: CopyMode }) {
    const path_to_destination_type = destination()
    // Has to be read before the request: a folder that bore this title already would otherwise
    // pass for the new one.
    const was_there = titled(title)
    try {
      return await send({ path, path_to_destination_type, title, mode })
    } catch (error) {
      if (!lost.includes(codeOf(error)) || was_there) throw error
      return await appeared(title, error)
    }
  }

  function appeared(title: string, error: unknown) {
    return new Promise<ContentPath>((resolve, reject) => {
      const giving_up = setTimeout(() => end(() => reject(error)), MOST_MINUTES * 60_000)
      // The folder may have come before the error did, hence `immediate`.
      const stop = watch(
        () => titled(title),
        (path) => path && end(() => resolve(path)),
        { flush: 'post', immediate: true },
      )
      function end(settle: () => void) {
        clearTimeout(giving_up)
        // With `immediate`, `end` can run before `watch` has returned, and to read `stop` then
        // would throw. The microtask waits until it is assigned.
        queueMicrotask(() => stop())
        settle()
      }
    })
  }

  return { copyProject }
}

function send({
  mode,
  title,
  ...where
}: {
  mode: CopyMode
  title: string
  path: ContentPath
  path_to_destination_type: ContentPath
}): Promise<ContentPath> {
  const new_meta: Fields = { title }
  if (mode === 'duplicate') return api.copyFolder({ ...where, new_meta })
  if (mode === 'move')
    return api.copyFolder({ ...where, new_meta, is_copy_or_move: 'move', remove_source: true })
  return api.remixFolder({
    ...where,
    new_meta: { ...new_meta, $admins: setDefaultContentAdmins(), $contributors: '' },
  })
}
