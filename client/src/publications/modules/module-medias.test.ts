/*
 * Checks what taking out a media does to the stored list, the module and the file, against a
 * server kept in memory. `open` builds the page's record and a server record that start alike, and
 * a test may change the server's before it calls `remove`. The page then saves from a list that is
 * out of date.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import type { ModuleRecord } from '#common/publications.ts'
import type { FileRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { settle } from '@/kit/test-page.ts'
import { useModuleMedias } from './useModuleMedias.ts'

const project = 'spaces/s/projects/p'
const publication = `${project}/publications/story`
const bee = { meta_filename_in_project: 'bee' }
const gone = { meta_filename_in_project: 'gone' }
const text = { meta_filename: 'text' }

/** A module on the screen, and the same one on the server, which somebody else may have changed. */
function open(source_medias: ModuleRecord['source_medias'], { can_edit = true } = {}) {
  const module = shallowRef<ModuleRecord>({ $path: `${publication}/m.meta.txt`, source_medias })
  // A copy, so that writes to the server leave the page's record as it was; were they one object,
  // no save could conflict.
  const server = { ...module.value }
  // `gone` is absent here, yet the folder has `$files`, so it counts as missing and not as still
  // loading.
  api.store[project] = { $path: project, $files: [{ $path: `${project}/bee` }] }
  api.store[publication] = { $path: publication, $files: [module.value, { $path: `${publication}/text` }] }
  vi.spyOn(api, 'getFile').mockImplementation(async () => server as FileRecord)
  vi.spyOn(api, 'updateMeta').mockImplementation(async ({ new_meta, known }) => {
    // Refuses a save whose `known` list isn't the stored one, so the step has to be done again on
    // the list that `getFile` returns.
    if (JSON.stringify(known!.source_medias) !== JSON.stringify(server.source_medias))
      throw { code: 'changed_meanwhile' }
    Object.assign(server, new_meta)
    api.store[publication] = { $path: publication, $files: [server, { $path: `${publication}/text` }] }
    return { status: 'ok', changed_data: new_meta }
  })
  const deleteItems = vi.spyOn(api, 'deleteItems').mockResolvedValue({ success: [], failed: [] })
  const onEmptied = vi.fn()
  const list = effectScope().run(() =>
    useModuleMedias({ module: () => module.value, can_edit: () => can_edit, most: () => false, onEmptied }),
  )!
  return { ...list, server, onEmptied, deleteItems }
}

beforeEach(() => vi.restoreAllMocks())

test('a module goes with its last media, unless it has received another meanwhile', async () => {
  const emptied = open([bee])
  await emptied.remove(emptied.shown.value[0]!.key)
  expect(emptied.onEmptied).toHaveBeenCalledOnce()

  const { remove, shown, server, onEmptied } = open([bee])
  // The page still knows `[bee]`. Taking bee out of the server's `[bee, text]` leaves `[text]`, so
  // the module isn't empty and must stay.
  server.source_medias = [bee, text]
  await remove(shown.value[0]!.key)
  expect([server.source_medias, onEmptied.mock.calls.length]).toEqual([[text], 0])
})

test('a text that is taken out is deleted, one that is dragged elsewhere isn’t', async () => {
  for (const remove_source of [true, false]) {
    const { remove, shown, deleteItems } = open([bee, text])
    await remove(shown.value[1]!.key, { remove_source })
    await settle()
    expect(deleteItems).toHaveBeenCalledTimes(remove_source ? 1 : 0)
    // `beforeEach` doesn't run between rounds, and the deletion of the first would count in the
    // second.
    vi.restoreAllMocks()
  }
})

test('editors see where a media is missing and can take it out; readers see nothing', async () => {
  expect(open([bee, gone], { can_edit: false }).shown.value).toHaveLength(1)
  const { remove, shown, server } = open([bee, gone])
  expect(shown.value.map(({ _linked_media }) => Boolean(_linked_media))).toEqual([true, false])
  await remove(shown.value[1]!.key)
  expect(server.source_medias).toEqual([bee])
})
