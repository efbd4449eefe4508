/*
 * Tries the list of tags, the field that edits them and the choice of a status, each mounted
 * alone. Saves end in the `updateMeta` spy, and `field` brings the tags field to the point where a
 * word is typed in its open dialog.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { api } from '@/core/api.ts'
import { askAboutChanges } from '../dialogs/open-frames.ts'
import { button, settle, show } from '../test-page.ts'
import StatusTag from './StatusTag.vue'
import TagsField from './TagsField.vue'
import TagsList from './TagsList.vue'

const updateMeta = vi.spyOn(api, 'updateMeta')
vi.spyOn(api, 'getFolder').mockResolvedValue({
  $path: 'categories/keywords',
  list_of_suggestions: ['Énergie'],
})

beforeEach(() => {
  updateMeta.mockReset()
  updateMeta.mockResolvedValue({ status: 'ok', changed_data: {} })
})

test('a long list folds after five, and only tags with a mode take clicks', async () => {
  const list = await show(TagsList, { tags: [...'abcdef'], tags_active: ['b'] })
  const names = () => list.findAll('button').map((tag) => tag.text())
  expect(names()).toEqual([...'abcde', '+ 1'])
  // `b` is the only active tag. The press on `+ 1` after it unfolds the list and must not count as
  // a click on a tag.
  await list.findAll('button')[1]!.trigger('click')
  await list.findAll('button').at(-1)!.trigger('click')
  expect(names()).toEqual([...'abcdef', 'hide'])
  expect(list.emitted('tagClick')).toEqual([['b']])

  await list.setProps({ tags_active: undefined })
  // Tags without a mode are no buttons, so only the one that folds the list is left.
  expect(names()).toEqual(['hide'])
})

/**
 * Gives the keywords that were saved last, or `undefined` when nothing was saved.
 */
async function field(typed: string, act: (input: HTMLInputElement) => void) {
  await show(TagsField, {
    field_name: 'keywords',
    tag_type: 'keywords',
    path: 'spaces/a',
    content: ['sun'],
    local_suggestions: ['Sun', 'engine'],
    can_edit: true,
  })
  button('edit')!.click()
  await settle()
  const input = document.querySelector<HTMLInputElement>('[role=dialog] input')!
  input.value = typed
  // Setting `value` by code fires no event, so the field would not notice the word without this.
  input.dispatchEvent(new Event('input'))
  await settle()
  act(input)
  await settle()
  return updateMeta.mock.lastCall?.[0].new_meta.keywords
}

const enter = (input: HTMLInputElement, shiftKey = false) =>
  input.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', shiftKey }))

// Upper and lower case make different tags, an exact double is not added, and neither is a word of
// 41 letters. The tags that were there are saved all the same.
test.each([
  ['moon', ['sun', 'moon']],
  ['Sun', ['sun', 'Sun']],
  ['sun', ['sun']],
  ['m'.repeat(41), ['sun']],
])('with %j typed, Shift and Enter save %j', async (typed, saved) => {
  expect(await field(typed, (input) => enter(input, true))).toEqual(saved)
})

test('Enter adds without saving; suggestions follow what is typed', async () => {
  expect(await field('en', () => {})).toBeUndefined()
  // `en` finds `Énergie` in spite of its accent and capital, among the suggestions of the folder,
  // and `engine` among the local ones.
  expect([button('Énergie'), button('engine'), button('Sun')].map(Boolean)).toEqual([true, true, false])
  expect(await field('moon', (input) => enter(input))).toBeUndefined()
  button('save')!.click()
  await settle()
  expect(updateMeta.mock.lastCall![0].new_meta).toEqual({ keywords: ['sun', 'moon'] })
})

test('a status that could not be saved shows as it is stored', async () => {
  const tag = await show(StatusTag, { status: 'draft', path: 'spaces/a', can_edit: true })
  updateMeta.mockRejectedValueOnce({ code: 'not_allowed' })
  await tag.get('select').setValue('finished')
  await settle()
  // After the refusal the select has to be set back, as the browser already shows the new choice.
  expect(tag.get('select').element.value).toBe('draft')
  await tag.get('select').setValue('private')
  expect(updateMeta.mock.lastCall![0].new_meta).toEqual({ $status: 'private' })
})

test('a word that is only typed counts as a change, until it is let go', async () => {
  await field('moon', () => {})
  expect(askAboutChanges()).toBe(true)
  await settle()
  button('close_without_saving')!.click()
  // Closing takes real time, which `settle` doesn't wait for; the dialog is opened again only
  // after that.
  await new Promise((done) => setTimeout(done, 420))
  button('edit')!.click()
  await settle()
  expect(askAboutChanges()).toBe(false)
})
