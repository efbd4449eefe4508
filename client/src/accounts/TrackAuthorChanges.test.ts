import { mount } from '@vue/test-utils'
import { nextTick } from 'vue'
import { expect, test, vi } from 'vitest'
import type { FolderRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { hub } from '@/core/hub.ts'
import { TrackAuthorChanges } from './TrackAuthorChanges.ts'

const project = (name: string) => `spaces/s/projects/${name}`

test('an account keeps the three projects that were edited last, and is written only for news', async () => {
  const path = 'authors/ana'
  const account: FolderRecord = { $path: path, projects_recently_edited: [project('old')] }
  api.store[path] = account
  api.tokenpath.token_path = path
  const updateMeta = vi.spyOn(api, 'updateMeta').mockImplementation(async ({ new_meta }) => {
    Object.assign(api.store[path]!, new_meta)
    hub.emit('hooks.updateMeta', { path })
    return { status: 'ok', changed_data: new_meta }
  })
  mount(TrackAuthorChanges)

  const edited = [
    `${project('a')}/photo.jpg.meta.txt`,
    project('a'),
    'spaces/s',
    'spaces/s/projects',
    `${project('b')}/publications/story`,
    project('c'),
    project('a'),
  ]
  for (const path of edited) {
    // One tick lets the list be written to the account, the other lets the changed account come
    // back to the component.
    hub.emit('hooks.updateMeta', { path })
    await nextTick()
    await nextTick()
  }
  expect(account.projects_recently_edited).toEqual(['b', 'c', 'a'].map(project))
  // Seven edits make four writes, for a, b, c and a again: the second edit repeats the latest
  // project, and the two paths without a project don't count.
  expect(updateMeta).toHaveBeenCalledTimes(4)

  hub.emit('hooks.copyFolder', { path: project('b'), moved_to: 'spaces/other/projects/b' })
  await nextTick()
  await nextTick()
  expect(account.projects_recently_edited).toEqual([project('c'), project('a'), 'spaces/other/projects/b'])

  hub.emit('hooks.deleteItem', { path: project('c') })
  await nextTick()
  await nextTick()
  expect(account.projects_recently_edited).toEqual([project('a'), 'spaces/other/projects/b'])
})
