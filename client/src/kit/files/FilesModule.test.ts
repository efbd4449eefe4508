/*
 * Checks a project's list of files: when the download of all files is offered, and how picked
 * medias get into the `files` field. `pick` mounts the module, opens the picker and emits the
 * picker's event by hand. Results are read from the spies on `api`, from the rendered rows and
 * from the toasts.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { api } from '@/core/api.ts'
import { toasts } from '@/core/telling/toasts.ts'
import { button, settle, show } from '../test-page.ts'
import FilesModule from './FilesModule.vue'

const project = 'spaces/s/projects/p'
const file = (name: string) => ({ $path: `${project}/${name}`, $media_filename: name })
const updateMeta = vi.spyOn(api, 'updateMeta')
const copyFile = vi.spyOn(api, 'copyFile')

beforeEach(() => {
  // The array is shared by everything that imports it, so it is emptied in place.
  toasts.length = 0
  updateMeta.mockReset()
  updateMeta.mockResolvedValue({ status: 'ok', changed_data: {} })
  api.store[project] = { $path: project, $files: [file('a'), file('b')] }
})

async function pick(...paths: string[]) {
  // `gone` has no entry among the project's `$files`: no row shows it, yet each save must keep it.
  const files = {
    field_name: 'files',
    path: project,
    project_path: project,
    content: ['a', 'gone'],
    can_edit: true,
  }
  const module = await show(FilesModule, files)
  button('add')!.click()
  await settle()
  module.getComponent({ name: 'PickMediaFromProjects' }).vm.$emit(
    'pickMedias',
    paths.map(($path) => ({ $path })),
  )
  await flushPromises()
  return module
}

test.each([
  { $status: 'public', button_is_there: true },
  { $status: 'private', button_is_there: false },
])(
  'readers of a $status project are offered all files: $button_is_there',
  async ({ $status, button_is_there }) => {
    api.store[project] = { $path: project, $status, $admins: [], $files: [file('a')] }
    await show(FilesModule, { project_path: project, content: ['a'] })
    expect(Boolean(button('download_all'))).toBe(button_is_there)
  },
)

test('medias from elsewhere are copied first; names without a media stay unseen', async () => {
  copyFile.mockResolvedValue('photo-1')
  const module = await pick('spaces/s/projects/other/photo', `${project}/b`)
  expect(copyFile.mock.calls).toEqual([
    [{ path: 'spaces/s/projects/other/photo', path_to_destination_folder: project }],
  ])
  // The copy is listed under the name that `copyFile` answered, `photo-1`; `b` already lies in the
  // project and is listed without copying.
  expect(updateMeta.mock.lastCall![0].new_meta).toEqual({ files: ['a', 'gone', 'photo-1', 'b'] })
  expect(module.findAll('li').map((row) => row.text())).toEqual(['a', 'b'])

  // The first remove button belongs to `a`, the first row, so the unseen `gone` has to survive the
  // removal.
  await module.get('li [title=remove]').trigger('click')
  await settle()
  expect(updateMeta.mock.lastCall![0].new_meta).toEqual({ files: ['gone', 'photo-1', 'b'] })
})

test('a copy that failed is told, and nothing is listed', async () => {
  copyFile.mockRejectedValue({ code: 'not_allowed' })
  await pick('spaces/s/projects/other/photo')
  expect(updateMeta).not.toHaveBeenCalled()
  // One toast tells of the failure, and the add button is usable again.
  expect([toasts.length, button('add')!.disabled]).toEqual([1, false])
})
