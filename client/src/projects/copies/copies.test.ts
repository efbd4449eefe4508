import { beforeEach, expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import { api } from '@/core/api.ts'
import { toasts } from '@/core/telling/toasts.ts'
import { settle, show } from '@/kit/test-page.ts'
import DuplicateOrRemixProject from './DuplicateOrRemixProject.vue'

const projects = reactive<{ $path: string; title: string }[]>([])
beforeEach(() => {
  toasts.length = projects.length = 0
  vi.spyOn(api, 'getFolders').mockImplementation(async ({ path }) =>
    path === 'spaces' ? [{ $path: 'spaces/a', title: 'A', $admins: 'everyone' }] : projects,
  )
})

const path = 'spaces/a/projects/p'
async function confirm() {
  const page = await show(DuplicateOrRemixProject, { path, proposed_title: 'Copy of P' })
  await settle()
  document.querySelector('form')!.dispatchEvent(new Event('submit', { cancelable: true }))
  await settle()
  return page
}

test('an answer that got lost is made good by the copy itself', async () => {
  vi.spyOn(api, 'copyFolder').mockRejectedValue({ code: 'ERR_BAD_RESPONSE' })
  await confirm()
  expect(toasts).toEqual([])
  projects.push({ $path: `${path}-copy`, title: 'Copy of P' })
  await settle()
  expect(toasts.map(({ message }) => message)).toEqual(['folder_copied'])
})

test.each([
  ['unique_field_taken', 'title_taken'],
  ['not_allowed_to_copy_folder', 'not_allowed_to_copy_to_space'],
  ['ENOSPC', 'couldnt_copy_project'],
])('the failure %s is told as %s', async (code, message) => {
  vi.spyOn(api, 'copyFolder').mockRejectedValue({ code })
  await confirm()
  expect(toasts.map((toast) => toast.message)).toEqual([message])
})
