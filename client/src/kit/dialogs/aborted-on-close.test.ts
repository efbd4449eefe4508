/*
 * Makes sure that four dialogs drop their request when they are closed while the line is away.
 * Each row goes the same way: a title is entered, the first try fails, the dialog is unmounted,
 * and the line comes back. A request sent again after that would reach `arrived`.
 */
import { afterEach, expect, test, vi } from 'vitest'
import CreateFontModal from '@/admin/typefaces/CreateFontModal.vue'
import { hub } from '@/core/hub.ts'
import { toasts } from '@/core/telling/toasts.ts'
import CreateNotesList from '@/projects/todo/CreateNotesList.vue'
import CreatePublication from '@/publications/list/CreatePublication.vue'
import { settle, show } from '../test-page.ts'
import CreateFolder from './CreateFolder.vue'

afterEach(() => vi.unstubAllGlobals())

test.for([
  { name: 'folder', dialog: CreateFolder, props: { path: 'spaces' } },
  { name: 'publication', dialog: CreatePublication, props: { project_path: 'p', template_options: [] } },
  { name: 'list of tasks', dialog: CreateNotesList, props: { path: 'p/notes_todo' } },
  { name: 'typeface', dialog: CreateFontModal, props: {} },
])('a $name that was given up without a line is not made once it is back', async ({ dialog, props }) => {
  let is_away = true
  const arrived = vi.fn(async () => new Response('{}'))
  const fetch = vi.fn(async (_address: string, { signal }: RequestInit) => {
    // A `TypeError` is what `fetch` throws without a network. An aborted request ends here as
    // well, so `arrived` counts only those that would reach the server.
    if (is_away || signal?.aborted) throw new TypeError('Failed to fetch')
    return arrived()
  })
  vi.stubGlobal('fetch', fetch)
  const wrapper = await show(dialog, props)
  const title = document.querySelector<HTMLInputElement>('[role=dialog] input')!
  title.value = 'Robots'
  title.dispatchEvent(new Event('input'))
  await settle()
  title.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }))
  await settle()
  // Without this, the test would also pass if Enter had sent nothing.
  expect(fetch).toHaveBeenCalledOnce()

  wrapper.unmount()
  is_away = false
  // Tells the waiting requests that the line is back, which is when they would be tried again.
  hub.emit('socketio.connect', {})
  await settle()
  expect(arrived).not.toHaveBeenCalled()
  expect(toasts).toEqual([])
})
