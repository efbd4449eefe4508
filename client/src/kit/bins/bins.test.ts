/*
 * Plays through the dialogs of the bin and of removals, from the question to the message about how
 * it went. The calls to the server are spied on: a test queues the answers, presses buttons by
 * their names, and reads the dialog, the toasts and the requests. The spies are shared by all
 * tests. Before each one, those for removing and restoring are set to succeed, while the answers
 * of `getBin` are left to the test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { FolderRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { toasts } from '@/core/telling/toasts.ts'
import { button, settle, show } from '../test-page.ts'
import BinFolder from './BinFolder.vue'
import RemoveMenu from './RemoveMenu.vue'
import RemoveMenu2 from './RemoveMenu2.vue'

const deleteItem = vi.spyOn(api, 'deleteItem')
const restoreFromBin = vi.spyOn(api, 'restoreFromBin')
const getBin = vi.spyOn(api, 'getBin')

const dialog = () => document.querySelector('[role=dialog]')

async function click(name: string) {
  button(name)!.click()
  await settle()
}

/** All of a list is near the window. */
vi.stubGlobal('IntersectionObserver', function (tell: (seen: object[]) => void) {
  // A real observer reports later, this one as soon as it is told to observe. It has to be a
  // `function`, as arrow functions cannot be called with `new`, and the object returned here takes
  // the place of the new one.
  return { observe: () => tell([{ isIntersecting: true }]), disconnect() {} }
})

beforeEach(() => {
  // Emptied in place, since the components hold this same array.
  toasts.length = 0
  deleteItem.mockReset().mockResolvedValue({ status: 'ok' })
  restoreFromBin.mockReset().mockResolvedValue({})
})

test('a bin shows what was removed last first, and again after each act', async () => {
  const removed = (slug: string, day: string) =>
    ({ $path: `spaces/_bin/${slug}`, $date_modified: `2025-01-${day}T08:00:00Z` }) as FolderRecord
  getBin.mockResolvedValueOnce({ size: 10, items: [removed('old', '02'), removed('new', '20')] })
  await show(BinFolder, { path: 'spaces' })
  // Queued before the click, because restoring makes the bin read its entries again. Only "new" is
  // left then, so the removal below can hit no other.
  getBin.mockResolvedValueOnce({ size: 10, items: [removed('new', '20')] })
  await click('restore')
  expect(restoreFromBin.mock.calls).toEqual([[{ path: 'spaces/_bin/old' }]])

  // Refused once only: the entry stays, and the next press gets the answer "ok" from `beforeEach`.
  deleteItem.mockRejectedValueOnce({ code: 'not_allowed' })
  await click('remove_for_good')
  expect(deleteItem.mock.calls).toEqual([[{ path: 'spaces/_bin/new' }]])
  expect(toasts.map(({ message }) => message)).toEqual([
    'restored_success',
    'couldnt_remove\naction_not_allowed',
  ])

  getBin.mockResolvedValueOnce({ size: 0, items: [] })
  await click('remove_for_good')
  expect(dialog()!.textContent).toContain('bin_is_empty')
})

test('what was restored is gone from the bin before that is read again', async () => {
  const items = ['a', 'b'].map((slug) => ({ $path: `spaces/_bin/${slug}` }) as FolderRecord)
  getBin.mockResolvedValueOnce({ size: 10, items })
  await show(BinFolder, { path: 'spaces' })
  // This second reading never ends, so the bin itself must take out what was restored. Otherwise
  // the next press could restore the same entry twice.
  getBin.mockReturnValueOnce(new Promise(() => {}))
  await click('restore')
  await click('restore')
  const restored = restoreFromBin.mock.calls.map(([{ path }]) => path)
  expect(restored.sort()).toEqual(['spaces/_bin/a', 'spaces/_bin/b'])
})

test('a bin whose pictures are still being made is read again, as long as it is open', async () => {
  vi.useFakeTimers()
  const items = [{ $path: 'spaces/_bin/old' } as FolderRecord]
  getBin.mockReset().mockResolvedValueOnce({ size: 10, items: [], is_unfinished: true })
  // Not awaited yet: the clock stands still, and what is waited for inside may need the 100
  // milliseconds that pass on the next line.
  const shown = show(BinFolder, { path: 'spaces' })
  await vi.advanceTimersByTimeAsync(100)
  const bin = await shown
  expect(dialog()!.textContent).toContain('bin_is_empty')
  // Still unfinished, so that an open bin would go on reading. Only then does the silence after
  // unmounting prove anything.
  getBin.mockResolvedValue({ size: 10, items, is_unfinished: true })
  await vi.advanceTimersByTimeAsync(2000)
  expect(dialog()!.textContent).toContain('items_in_bin (1)')

  bin.unmount()
  const { length } = getBin.mock.calls
  // The bin read again within two seconds before, so ten are enough for a forgotten timer to show.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(getBin).toHaveBeenCalledTimes(length)
  vi.useRealTimers()
})

test('a removal is asked about, then told once', async () => {
  const menu = await show(RemoveMenu)
  await click('remove')
  await click('cancel')
  // `emitted` gives undefined for an event that never came. Below, `[[]]` stands for one event
  // without arguments.
  expect([menu.emitted('remove'), dialog()]).toEqual([undefined, null])
  await click('remove')
  await click('confirm_removal')
  expect([menu.emitted('remove'), dialog()]).toEqual([[[]], null])
})

test.each([
  ['its button', 'Enter', 'confirm_removal'],
  ['a key that one also types with', 'Backspace', 'cancel'],
])('the question that %s opens has the focus where a slip does no harm', async (_what, key, focused) => {
  const menu = await show(RemoveMenu)
  document.dispatchEvent(new KeyboardEvent('keydown', { key }))
  // Opened by its flag and not by a click, because a click would make `isAskedByKey` forget the
  // key pressed just before.
  menu.vm.show_confirm_delete = true
  await settle()
  expect(document.activeElement).toBe(button(focused))
})

test('a removal that failed says so and can be tried again', async () => {
  const menu = await show(RemoveMenu2, { path: 'spaces/a' })
  deleteItem.mockRejectedValueOnce({ code: 'folder_is_missing' })
  await click('confirm_removal')
  expect(dialog()!.textContent).toContain('is_gone')
  expect(menu.emitted('removedSuccessfully')).toBeUndefined()

  await click('confirm_removal')
  // The second try succeeds, and the message of the first must not outlive it.
  expect(dialog()!.textContent).not.toContain('is_gone')
  expect(menu.emitted('removedSuccessfully')).toEqual([[]])
})
