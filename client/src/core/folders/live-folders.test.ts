/*
 * Checks that a shown folder's room is joined once, and its new place's room as soon as it moves.
 */
import { expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { api } from '../api.ts'
import { hub } from '../hub.ts'
import { useLiveFolder } from './live-folders.ts'

it('hears on where a project goes, also one that had taken the address of another', () => {
  const [path, moved_to] = ['spaces/a/projects/p', 'spaces/b/projects/p']
  vi.spyOn(api, 'getFolder').mockResolvedValue({ $path: path })
  const join = vi.spyOn(api, 'join').mockReturnValue()
  const scope = effectScope()
  scope.run(() => useLiveFolder(path))
  hub.emit('folder.left', { path, heard: 0 })
  // Set before the removal is told, since the listener asks `placeNow` at that moment for the room
  // to join.
  vi.spyOn(api, 'placeNow').mockReturnValue(moved_to)
  hub.emit('folder.removed', { path, moved_to, until: 1, since: 2 })
  expect(join.mock.calls).toEqual([[{ room: path }], [{ room: moved_to }]])
  scope.stop()
})
