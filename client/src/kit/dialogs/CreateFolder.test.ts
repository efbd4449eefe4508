/*
 * Checks that the dialog for new folders makes one folder, and what it tells people when that
 * fails. Each test opens it through `dialog`, which types a title with blanks around it, and then
 * answers the spied `createFolder` with a slug or an error code. A slug leads to the event
 * `openNew`, a code to a toast.
 */
import { expect, test, vi } from 'vitest'
import { api } from '@/core/api.ts'
import { toasts } from '@/core/telling/toasts.ts'
import { button, settle, show } from '../test-page.ts'
import CreateFolder from './CreateFolder.vue'

const createFolder = vi.spyOn(api, 'createFolder')

async function dialog() {
  const wrapper = await show(CreateFolder, {
    path: 'spaces',
    default_folder_status: 'draft',
    additional_meta: { linked_project_path: 'p' },
  })
  const title = document.querySelector<HTMLInputElement>('[role=dialog] input')!
  title.value = ' Robots '
  // Setting the value from a script fires no event, so the field would not hear of the title
  // without this.
  title.dispatchEvent(new Event('input'))
  await settle()
  return { wrapper, title }
}

test('creates one folder however often the button is pressed', async () => {
  createFolder.mockResolvedValue('robots')
  const { wrapper, title } = await dialog()
  title.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }))
  // Pressed right after Enter, without waiting, so that it meets a request that is still under
  // way. The press further down comes after the folder was made, and must not make another either.
  button('create_and_open')!.click()
  await expect.poll(() => wrapper.emitted('openNew')).toEqual([['robots']])
  button('create_and_open')!.click()
  await settle()

  // Compares all calls, so a second one would fail here too. The title is trimmed and also serves
  // as the wish for a slug, and what the caller passed in `additional_meta` is kept beside it.
  expect(createFolder.mock.calls).toEqual([
    [
      {
        path: 'spaces',
        additional_meta: {
          linked_project_path: 'p',
          title: 'Robots',
          requested_slug: 'Robots',
          $status: 'draft',
          $admins: 'everyone',
          $contributors: 'noone',
        },
        abort_signal: expect.any(AbortSignal),
      },
    ],
  ])
})

test('says that a title is taken and lets the person mend it', async () => {
  createFolder.mockRejectedValueOnce({ code: 'unique_field_taken' }).mockResolvedValueOnce('robots-2')
  const { wrapper, title } = await dialog()
  button('create_and_open')!.click()
  await settle()
  expect(toasts.at(-1)!.message).toBe('title_taken')
  // The dialog stays open with the title in it, so that a few letters can be changed instead of
  // typing it anew.
  expect(title.value).toBe('Robots')

  button('create_and_open')!.click()
  await expect.poll(() => wrapper.emitted('openNew')).toEqual([['robots-2']])
})

test('tells people of a lost connection, not of its code', async () => {
  createFolder.mockRejectedValueOnce({ code: 'ERR_NETWORK' })
  await dialog()
  button('create_and_open')!.click()
  await settle()
  expect(toasts.at(-1)!.message).toBe('connection_lost_in')
})

test('what is made after an account was removed does not belong to it', async () => {
  createFolder.mockClear().mockResolvedValue('robots')
  api.tokenpath.token_path = 'authors/ana'
  api.store['authors/ana'] = { $path: 'authors/ana' }
  await dialog()
  // The account goes while the dialog is open, and `token_path` still names it. The owner must
  // therefore be looked up when the folder is made, not when the dialog opens.
  delete api.store['authors/ana']
  button('create_and_open')!.click()
  await settle()
  expect(createFolder.mock.calls[0]![0].additional_meta).toMatchObject({ $admins: 'everyone' })
  // The other tests share this `api`, and would otherwise run with the path of the account.
  api.tokenpath.token_path = ''
})
