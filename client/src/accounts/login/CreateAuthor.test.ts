/*
 * Fills in and submits the real form, with the calls to the server replaced by spies. The first
 * test walks through the signup password, the terms, a taken name and a double submit while an
 * administrator is logged in. The second lets the real `createFolder` run into a dead connection.
 * Toasts, store and token are shared by the whole module and are set afresh before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { api } from '@/core/api.ts'
import { app_infos } from '@/core/page/app-infos.ts'
import { toasts } from '@/core/telling/toasts.ts'
import { button, settle, show } from '@/kit/test-page.ts'
import CreateAuthor from './CreateAuthor.vue'

const login = vi.spyOn(api, 'loginToFolder').mockResolvedValue()
const check = vi.spyOn(api, 'checkSignupPassword')
const create = vi.spyOn(api, 'createFolder')

beforeEach(() => {
  // Emptied in place, since the component adds to this same array.
  toasts.length = 0
  app_infos.instance_meta.$admins = ['authors/admin']
  api.store['authors/admin'] = { $path: 'authors/admin', name: 'admin' }
  api.tokenpath.token_path = 'authors/admin'
})

async function fill(label: string, text: string) {
  const input = document.querySelector<HTMLInputElement>(`[name=${label}]`)!
  input.value = text
  input.dispatchEvent(new Event('input'))
  await settle()
}

/**
 * The event goes straight to the form, so a disabled button doesn't hold it back; the tests look
 * at the button separately.
 */
async function send() {
  document.querySelector('form')!.dispatchEvent(new Event('submit', { cancelable: true }))
  await settle()
}

test('an administrator makes an account for somebody else, behind the signup password', async () => {
  Object.assign(app_infos.instance_meta, {
    has_signup_password: true,
    users_must_accept_terms_to_signup: true,
  })
  await show(CreateAuthor)
  // The first check fails and the later ones pass, so the same password can be sent twice with
  // different outcomes.
  check.mockRejectedValueOnce({ code: 'submitted_signup_password_is_wrong' }).mockResolvedValue()
  await fill('signup_password', 'chalk')
  await send()
  expect(toasts.map(({ message }) => message)).toEqual(['wrong_signup_password'])
  await send()

  expect(button('create')!.disabled).toBe(true)
  document.querySelector<HTMLInputElement>('[type=checkbox]')!.click()
  await fill('name_or_pseudonym', 'Ana')
  await fill('password', 'secret')
  expect(button('create')!.disabled).toBe(false)

  create.mockRejectedValueOnce({ code: 'unique_field_taken', err_infos: 'name' }).mockResolvedValue('ana')
  await send()
  expect(toasts.at(-1)!.message).toBe('name_taken : Ana')
  // Forgets the refused attempt but keeps the answer `ana`, so that the count below is about the
  // double submit alone.
  create.mockClear()
  // Both events are dispatched before either is awaited, so the second comes while the first is
  // still under way.
  await Promise.all([send(), send()]) // Enter, twice
  expect(create).toHaveBeenCalledExactlyOnceWith({
    path: 'authors',
    additional_meta: {
      name: 'Ana',
      requested_slug: 'Ana',
      email: '',
      $status: 'public',
      $password: 'secret',
      signup_password: 'chalk',
    },
    patience: null,
  })
  // Whoever makes an account for somebody else stays logged in as themselves.
  expect(login).not.toHaveBeenCalled()
  expect(document.querySelector('[role=status]')!.textContent).toContain('account_created')
})

test('without a line people hear so: no browser logs in long after they have gone', async () => {
  Object.assign(app_infos.instance_meta, {
    has_signup_password: false,
    users_must_accept_terms_to_signup: false,
  })
  api.tokenpath.token_path = ''
  // Brings back the real method, whose request then meets the failing `fetch` below.
  create.mockRestore()
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
  await show(CreateAuthor)
  await fill('name_or_pseudonym', 'Mia')
  await fill('password', 'secret')
  await send()
  expect(toasts.map(({ message }) => message)).toEqual(['connection_lost_in'])
  vi.unstubAllGlobals()
})
