import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import type { FolderRecord } from '#common/records.ts'
import { api } from '../api.ts'
import { useAllFolders } from './all-folders.ts'
import { hub } from '../hub.ts'

test('lists that were asked for while the server was out of reach come with it', async () => {
  vi.spyOn(api, 'join').mockReturnValue()
  const getFolders = vi.spyOn(api, 'getFolders').mockRejectedValue({ code: 'unknown_error' })
  const scope = effectScope()
  const projects = scope.run(() => useAllFolders('spaces', 'projects'))!
  await expect.poll(() => projects.value).toEqual([])

  const sky = { $path: 'spaces/a/projects/sky' } as FolderRecord
  getFolders.mockImplementation(
    async ({ path }) =>
      (api.store[path] = path === 'spaces' ? [{ $path: 'spaces/a' } as FolderRecord] : [sky]),
  )
  hub.emit('socketio.connect', {})
  await expect.poll(() => projects.value).toEqual([sky])
  scope.stop()
})
