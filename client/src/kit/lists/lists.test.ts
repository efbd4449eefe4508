/*
 * Mounts the two list components and drives them as a person would, by buttons and keys. Saving
 * goes through a spy that answers with success, so each test reads from its calls what would have
 * been stored. The calls are forgotten before every test; the three entries are shared and stay as
 * they are.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { api } from '@/core/api.ts'
import { button, settle, show } from '../test-page.ts'
import PinnedNonpinnedFolder from './PinnedNonpinnedFolder.vue'
import ReorderedList from './ReorderedList.vue'

const updateMeta = vi.spyOn(api, 'updateMeta')
beforeEach(() => {
  updateMeta.mockReset()
  updateMeta.mockResolvedValue({ status: 'ok', changed_data: {} })
})

const items = ['a', 'b', 'c'].map((name) => ({ $path: `spaces/s/${name}` }))

test.each([
  ['plain_array', ['b', 'a', 'c']],
  [undefined, [{ meta_filename: 'b' }, { meta_filename: 'a' }, { meta_filename: 'c' }]],
])('the arrow keys put an entry elsewhere; stored as %s', async (store_type, stored) => {
  const list = { field_name: 'sections_list', path: 'spaces/s', store_type, items, can_edit: true }
  await show(ReorderedList, list)
  button('change_order')!.click()
  const second = () => document.querySelectorAll<HTMLElement>('[data-sort-handle]')[1]
  await vi.waitUntil(second, { timeout: 20_000 }) // loaded when first needed
  await settle()
  const press = async (key: string) => {
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
    await settle()
  }
  // This is the handle of b. Keys go to whatever has the focus, so the second press reaches the
  // handle only if the first move gave the focus back.
  second()!.focus()
  await press('ArrowUp')
  await press('ArrowUp') // it stands first already, and still has the focus
  // A single save: b went from place 1 to 0, and a further step up would lead to -1, which changes
  // nothing.
  expect(updateMeta.mock.calls.map(([{ new_meta }]) => new_meta)).toEqual([{ sections_list: stored }])
})

test('the open entry takes no clicks', async () => {
  const list = await show(ReorderedList, { items, active_item_meta: 'b' })
  for (const entry of list.findAll('button')) await entry.trigger('click')
  expect(list.emitted('openItem')).toEqual([['spaces/s/a'], ['spaces/s/c']])
})

test('pins that a search hides keep their places', async () => {
  // No folder bears the name hidden, so only c and a are drawn. Exchanging these two must leave it
  // in the middle, and b is pinned after all three.
  const content = ['c', 'hidden', 'a']
  await show(PinnedNonpinnedFolder, { field_name: 'pins', path: '', content, folders: items, can_edit: true })
  for (const name of ['move_left', 'pin', 'unpin']) {
    button(name)!.click()
    await settle()
  }
  expect(updateMeta.mock.calls.map(([{ path, new_meta }]) => [path, new_meta.pins])).toEqual([
    ['', ['a', 'hidden', 'c']],
    ['', ['a', 'hidden', 'c', 'b']],
    ['', ['a', 'hidden', 'c']],
  ])
})
