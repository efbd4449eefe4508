/*
 * Follows a field from its button through the dialog to the stored value, for texts, numbers and
 * passwords. `field` shows it with common props, `type` enters a text and may press Enter, and the
 * spied `updateMeta` shows what would be stored. The last tests are about words that are not
 * stored yet when their screen goes or the page is loaded anew: they must neither be lost nor be
 * sent in the name of somebody else.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { api } from '@/core/api.ts'
import { loadPageAnew } from '@/core/page/late.ts'
import { refused_texts } from '@/core/telling/refused-texts.ts'
import { toasts } from '@/core/telling/toasts.ts'
import { button, settle, show } from '../test-page.ts'
import TitleField from './TitleField.vue'

const updateMeta = vi.spyOn(api, 'updateMeta')

beforeEach(() => {
  refused_texts.value = []
  updateMeta.mockReset()
  updateMeta.mockResolvedValue({ status: 'ok', changed_data: {} })
})

const field = (props: Record<string, unknown>) =>
  show(TitleField, { field_name: 'title', path: 'spaces/a', label: 'Title', can_edit: true, ...props })

const input = () => document.querySelector<HTMLInputElement>('[role=dialog] input')

async function type(text: string, { enter = false } = {}) {
  input()!.value = text
  input()!.dispatchEvent(new Event('input'))
  await settle()
  if (enter) input()!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }))
  await settle()
}

test('Enter saves exactly what the save button would', async () => {
  await field({ content: 'Robots', maxlength: 10, required: true })
  button('edit')!.click()
  await settle()

  // None of these may be saved: the first is unchanged, the second is empty though required, and
  // the third has 15 letters where 10 are allowed. A `maxlength` does not cut a value set by a
  // script, so the field has to check it itself.
  for (const text of ['Robots', '', 'Robots and more']) {
    await type(text, { enter: true })
    expect(button('save')!.disabled).toBe(true)
  }
  expect(updateMeta).not.toHaveBeenCalled()

  await type(' Robots 2 ', { enter: true })
  // The blanks around the text are gone. `known` is the value the writer started from, by which a
  // change made by others in the meantime can be noticed.
  expect(updateMeta.mock.lastCall).toEqual([
    { path: 'spaces/a', new_meta: { title: 'Robots 2' }, known: { title: 'Robots' } },
  ])
  expect(input()).toBe(null)
})

// A comma counts as a decimal point, and an emptied number is saved as 0, not as an empty text.
test.each([
  ['1,5', 1.5],
  ['', 0],
])('a number typed as %j is saved as %d', async (typed, saved) => {
  await field({ content: 12, input_type: 'number' })
  button('edit')!.click()
  await settle()
  await type(typed, { enter: true })
  expect(updateMeta.mock.lastCall![0].new_meta).toEqual({ title: saved })
})

test('a password never shows, and only its own button removes it', async () => {
  const title = await field({ content: '_active', input_type: 'password' })
  expect(title.html()).not.toContain('_active')
  button('change')!.click()
  await settle()
  expect(input()!.value).toBe('')

  // Enter in an empty field must not remove the password by accident. Only the button sends the
  // empty text that does so.
  await type('', { enter: true })
  expect(updateMeta).not.toHaveBeenCalled()
  button('remove')!.click()
  await settle()
  expect(updateMeta.mock.lastCall![0].new_meta).toEqual({ title: '' })
})

test('an account shows nothing of its password but the way to change it, and says when the new one holds', async () => {
  const title = await field({ required: true, input_type: 'password' })
  // Nothing but the label: no dash or hint tells whether there is a password.
  expect(title.text()).toBe('Title')
  button('change')!.click()
  await settle()
  await type('secret', { enter: true })
  expect(toasts.map(({ message }) => message)).toEqual(['new_password_holds'])
})

test('without a path, the value goes to whoever placed the field', async () => {
  const title = await field({ path: undefined, content: '' })
  button('add')!.click()
  await settle()
  await type('Map', { enter: true })
  expect(title.emitted('save')).toEqual([['Map']])
  expect(updateMeta).not.toHaveBeenCalled()
})

test('people who may not edit can only read', async () => {
  const title = await field({ content: '', can_edit: false })
  // A click on the text opens no dialog either, so `input()` stays null.
  await title.get('.u-instructions').trigger('click')
  expect([title.get('.u-instructions').text(), button('add'), input()]).toEqual(['-', undefined, null])
})

test('words whose screen goes are shown to their writer, unless they are stored or were let go', async () => {
  const open = async () => {
    const title = await field({ content: 'Robots' })
    button('edit')!.click()
    await settle()
    await type('Robots <b>and</b> more')
    return title
  }
  // Cancelling lets the words go, so unmounting afterwards must not bring them up again.
  const cancelled = await open()
  button('cancel')!.click()
  cancelled.unmount()
  for (const is_refused of [false, true]) {
    let answer = () => {}
    updateMeta.mockImplementation(
      () =>
        new Promise((resolve, reject) => {
          // The answer is held back until the test calls for it, so that the field can be
          // unmounted while its request is under way. `answer` does nothing before the button has
          // sent that request.
          answer = () => (is_refused ? reject({ code: 'not_allowed' }) : resolve({} as never))
        }),
    )
    const title = await open()
    button('save')!.click()
    await settle()
    title.unmount()
    await settle()
    // As long as the answer is open, nobody knows whether the words are lost, so nothing is shown
    // yet.
    expect(refused_texts.value).toEqual([])
    answer()
    await settle()
  }
  // Only the refused round leaves its words, shown without their tags. Neither the cancelled nor
  // the stored ones are among them.
  expect(refused_texts.value.map(({ text }) => text)).toEqual(['Robots and more'])
})

test.each([
  { who: 'its writer', person: 'ana', requests: 1, stays: false },
  { who: 'its writer, once others wrote there,', person: 'ana', is_changed: true, requests: 1, stays: true },
  { who: 'somebody else', person: 'ben', requests: 0, stays: true },
])('after a login of $who a field has sent $requests', async ({ person, is_changed, requests, stays }) => {
  // A real reload would end the test, so it does nothing here and the field can still be looked at
  // afterwards.
  vi.spyOn(location, 'reload').mockReturnValue()
  vi.spyOn(api, 'getFolder').mockResolvedValue({ $path: 'spaces/a', title: 'of Ben' })
  if (is_changed) updateMeta.mockRejectedValueOnce({ code: 'changed_meanwhile' })
  api.tokenpath.token_path = 'ana'
  const title = await field({ content: 'Robots' })
  button('edit')!.click()
  await settle()
  await type('of Ana')
  // The field was opened as "ana". With another person here, her words must not be sent under that
  // name, so there are 0 requests and the dialog stays open.
  api.tokenpath.token_path = person
  await loadPageAnew()
  expect([updateMeta.mock.calls.length, input() !== null]).toEqual([requests, stays])
  // The button is missing where the words were saved and the dialog has closed. Elsewhere,
  // cancelling keeps them from being shown as refused when the field is unmounted.
  button('cancel')?.click()
  title.unmount()
})
