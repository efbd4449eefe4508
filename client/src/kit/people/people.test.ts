/*
 * Edits people through the real fields, with accounts that are made up and saving replaced by a
 * spy, and compares the lists that would be stored. Choices are clicked by their names. Before
 * each test the calls are forgotten and the known accounts put back, since one test takes them
 * away.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { FolderRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { button, settle, show } from '../test-page.ts'
import AdminsAndContributorsField from './AdminsAndContributorsField.vue'
import AuthorField from './AuthorField.vue'

const updateMeta = vi.spyOn(api, 'updateMeta')
/**
 * The first three form class 4; élodie belongs to no group.
 */
const accounts = ['ana', 'ben', 'cleo', 'élodie'].map((name, place) => ({
  $path: `authors/${name}`,
  name,
  group: place < 3 ? ['class 4'] : [],
}))
vi.spyOn(api, 'getFolders').mockResolvedValue(accounts as FolderRecord[])

beforeEach(() => {
  updateMeta.mockReset()
  updateMeta.mockResolvedValue({ status: 'ok', changed_data: {} })
  api.store.authors = accounts as FolderRecord[]
})

const field = { field: '$contributors', path: 'spaces/a', label: 'People', can_edit: true }
const sent = () => updateMeta.mock.calls.map(([{ new_meta }]) => new_meta.$contributors)

/**
 * Takes a button of that name, or else the first label whose text contains it.
 */
async function click(name: string) {
  const choice = [...document.querySelectorAll('label')].find((label) => label.textContent.includes(name))
  ;(button(name) ?? choice)!.click()
  await settle()
}

test('a whole group joins those who are there', async () => {
  const people = await show(AuthorField, { ...field, authors_paths: ['authors/ben'] })
  await click('edit')
  await click('class 4')
  await click('élodie')
  await click('ana')
  await click('save')
  // The group adds ana and cleo to ben, who isn't doubled. Then élodie joins, and the click on
  // ana, who is in by now, takes her out again.
  const list = ['authors/ben', 'authors/cleo', 'authors/élodie']
  expect(sent()).toEqual([list])
  expect(people.emitted('save')).toEqual([[list]])
})

test('another choice forgets the list, and nobody is stored as an empty one', async () => {
  await show(AuthorField, { ...field, authors_paths: ['authors/ben'] })
  await click('edit')
  await click('everyone')
  // Going to everyone dropped ben, so coming back to restricted starts with an empty list.
  await click('restricted')
  expect(button('ben')!.textContent).toContain('ben') // back among those who can be added
  await click('noone')
  await click('save')
  expect(sent()).toEqual([[]])
})

test('whoever opens a private space to everyone is told so first', async () => {
  await show(AuthorField, { ...field, authors_paths: ['authors/ben'], is_private: true })
  await click('edit')
  expect(document.body.textContent).not.toContain('everyone_opens_private')
  await click('everyone')
  expect(document.body.textContent).toContain('everyone_opens_private')
})

test('accounts that are gone leave the list, but only when it is known who there is', async () => {
  // Without the accounts nobody can tell who is gone, so saving must wait; otherwise people who
  // still exist could be dropped.
  delete api.store.authors
  const people = await show(AuthorField, { ...field, authors_paths: ['authors/ben', 'authors/gone'] })
  await click('edit')
  expect(button('save')!.disabled).toBe(true)
  api.store.authors = accounts as FolderRecord[]
  await settle()
  await click('cancel')
  // Opened afresh with the accounts known, the list can be saved, and the one who is gone is left
  // out.
  await click('edit')
  expect(button('save')!.disabled).toBe(false)
  await click('save')
  expect(sent()).toEqual([['authors/ben']])
  expect(people.findAll('[role=dialog]')).toHaveLength(0)
})

test('the edited list follows what others save', async () => {
  const people = await show(AuthorField, { ...field, authors_paths: ['authors/ben'] })
  await click('edit')
  await click('ana')
  // Somebody else replaces ben by cleo during the edit. Of the own changes only the adding of ana
  // counts: ben, there from the start, goes with the others' change, and cleo comes in.
  await people.setProps({ authors_paths: ['authors/cleo'] })
  await settle()
  await click('save')
  expect(sent()).toEqual([['authors/cleo', 'authors/ana']])
})

// The number counts portraits, not entries: in the last row ana is both admin and contributor and
// appears once, so three entries make two portraits.
test.each([
  [{ $admins: 'everyone', $contributors: 'everyone' }, 'everyone_can_edit', 0],
  [{ $admins: ['authors/ana'], $contributors: 'everyone' }, 'everyone_can_contribute', 1],
  [{ $admins: [], $contributors: [] }, 'noone', 0],
  [{ $admins: ['authors/ana'], $contributors: ['authors/ana', 'authors/ben'] }, undefined, 2],
])('%o reads %s, with %d portraits', async (folder, text, portraits) => {
  const people = await show(AdminsAndContributorsField, { folder })
  expect(people.find('small').exists() ? people.get('small').text() : undefined).toBe(text)
  expect(people.findAll('a')).toHaveLength(portraits)
})

test('accounts that are gone hide nobody behind them', async () => {
  // Twelve missing admins stand before ben. If they took up room, he could end up behind a button
  // that unfolds the rest; so he must be drawn, and no such button be there.
  const gone = Array.from({ length: 12 }, (_, place) => `authors/gone-${place}`)
  const folder = { $admins: gone, $contributors: ['authors/ben'] }
  const people = await show(AdminsAndContributorsField, { folder })
  expect(people.findAll('a')).toHaveLength(1)
  expect(people.find('[aria-expanded]').exists()).toBe(false)
})
