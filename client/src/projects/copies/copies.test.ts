/*
 * Submits the form for copying a project against a mocked server and checks how failures are told,
 * then checks the titles that useCopyTitle proposes.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { api } from '@/core/api.ts'
import { toasts } from '@/core/telling/toasts.ts'
import { settle, show } from '@/kit/test-page.ts'
import DuplicateOrRemixProject from './DuplicateOrRemixProject.vue'
import { useCopyTitle } from './useCopyTitle.ts'

beforeEach(() => {
  // The list of toasts is shared by the whole module, so messages of an earlier case would
  // otherwise be counted.
  toasts.length = 0
  vi.spyOn(api, 'getFolders').mockResolvedValue([{ $path: 'spaces/a', title: 'A', $admins: 'everyone' }])
})

const path = 'spaces/a/projects/p'
async function confirm() {
  const page = await show(DuplicateOrRemixProject, { path, proposed_title: 'Copy of P' })
  await settle()
  document.querySelector('form')!.dispatchEvent(new Event('submit', { cancelable: true }))
  await settle()
  return page
}

// The last code has no message of its own and gets the general one.
test.each([
  ['unique_field_taken', 'title_taken'],
  ['not_allowed_to_copy_folder', 'not_allowed_to_copy_to_space'],
  ['ENOSPC', 'couldnt_copy_project'],
])('the failure %s is told as %s', async (code, message) => {
  vi.spyOn(api, 'copyFolder').mockRejectedValue({ code })
  await confirm()
  expect(toasts.map((toast) => toast.message)).toEqual([message])
})

test('the copy of a project with a long title can be made at once, and a move keeps that title whole', async () => {
  const long = `${'x'.repeat(51)}🐸 pond`
  const { title, moves } = useCopyTitle(`copy_of ${long}`)
  // The emoji takes two UTF-16 units; the shortened title ends before it, after 8 + 51 = 59, and
  // keeps no half of it.
  expect(title.value).toBe(`copy_of ${'x'.repeat(51)}`)
  moves.value = true
  await nextTick()
  expect(title.value).toBe(long)
})
