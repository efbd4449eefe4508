/*
 * Checks that `useAllFolders` reads a failed list again after an event, once with the outer list
 * closed and once with the inner one.
 */
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import type { FolderRecord } from '#common/records.ts'
import { api } from '../api.ts'
import { useAllFolders } from './all-folders.ts'
import { hub } from '../hub.ts'

test.each([
  ['the line is back', 'spaces', 'socketio.connect', {}],
  ['somebody is let in', 'spaces/a/projects', 'folder.changed', { path: 'spaces/a' }],
] as const)('a list that could not be read comes once %s', async (_when, closed, event, about) => {
  const sky = { $path: 'spaces/a/projects/sky' } as FolderRecord
  const lists: Record<string, FolderRecord[]> = {
    spaces: [{ $path: 'spaces/a' } as FolderRecord],
    'spaces/a/projects': [sky],
  }
  // The store belongs to the whole module, and a list left in it would not count as missing.
  for (const path in lists) delete api.store[path]
  let is_closed = true
  vi.spyOn(api, 'join').mockReturnValue()
  vi.spyOn(api, 'getFolders').mockImplementation(async ({ path }) => {
    if (is_closed && path === closed) throw { code: 'unknown_error' }
    // The composable takes folders from the store and not from the answer, so the mock has to fill
    // it.
    return (api.store[path] = lists[path]!)
  })
  const scope = effectScope()
  const projects = scope.run(() => useAllFolders('spaces', 'projects'))!
  // Empty and not undefined: a failed list counts as read.
  await expect.poll(() => projects.value).toEqual([])
  is_closed = false
  hub.emit(event, about as never)
  await expect.poll(() => projects.value).toEqual([sky])
  scope.stop()
})
