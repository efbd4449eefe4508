/*
 * Opens the folder import with one file and a given failure, then checks the message and whether a
 * retry button is there. Where it is, the next request succeeds, and a click on the button must
 * lead to a link with the new title.
 */
import { expect, test, vi } from 'vitest'
import { api } from '@/core/api.ts'
import { button, settle, show } from '@/kit/test-page.ts'
import ImportFolder from './ImportFolder.vue'

const archive = new File(['PK…'], 'project.zip')

test.each([
  [new File(['GIF89a'], 'project.zip'), '', 'zip_not_valid_project', false],
  [archive, 'imported_folder_is_a_space', 'zip_is_space_not_project', false],
  [archive, 'ERR_NETWORK', 'connection_lost_in', true],
  [archive, 'ENOSPC', 'disk_is_full', true],
])('an import that fails says why, and offers another try where that may help: %#', async (...given) => {
  const [file, code, message, can_retry] = given
  const importFolder = vi.spyOn(api, 'importFolder').mockRejectedValue({ code })
  const view = await show(ImportFolder, { modal_name: 'Import', path: 'spaces/a/projects' })
  view.findComponent({ name: 'ImportFileZone' }).vm.$emit('update:files_to_import', [file])
  await settle()
  expect([document.querySelector('[role=alert]')?.textContent, Boolean(button('retry'))]).toEqual([
    message,
    can_retry,
  ])
  if (!can_retry) return
  // The spy rejects at each call until it is told otherwise, so the new answer has to be set
  // before the click.
  importFolder.mockResolvedValue({ $path: 'spaces/a/projects/b', title: 'Import – B' })
  button('retry')!.click()
  await settle()
  expect(document.querySelector('[role=dialog] a')?.textContent).toContain('Import – B')
})
