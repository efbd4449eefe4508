/*
 * Mounts the choice fields and checks what each of them sends to be stored. A spy on
 * `api.updateMeta` answers in place of the server, and `sent()` reduces its calls to their
 * `new_meta`, so an expectation lists the saved values in order. Fields that have an edit button
 * are opened first, then changed, then saved, with `settle()` between the acts.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { api } from '@/core/api.ts'
import { button, settle, show } from '../test-page.ts'
import RadioCheckboxField from './RadioCheckboxField.vue'
import SelectField2 from './SelectField2.vue'
import ToggleField from './ToggleField.vue'
import WidthHeightField from './WidthHeightField.vue'

const updateMeta = vi.spyOn(api, 'updateMeta')
const sent = () => updateMeta.mock.calls.map(([{ new_meta }]) => new_meta)

// The reset drops recorded calls and also the refusal that one test installs, so the successful
// answer has to be set again after it.
beforeEach(() => {
  updateMeta.mockReset()
  updateMeta.mockResolvedValue({ status: 'ok', changed_data: {} })
})

const toggle = { field_name: 'open', path: 'spaces/a', label: 'Open' }

test('a switch saves what a person chose, never what arrives', async () => {
  const field = await show(ToggleField, toggle)
  await field.setProps({ content: true })
  expect(field.get('input').element.checked).toBe(true)
  expect(sent()).toEqual([])

  await field.get('input').setValue(false)
  expect(sent()).toEqual([{ open: false }])
})

test('a switch whose change was refused shows the stored state again', async () => {
  updateMeta.mockRejectedValue({ code: 'not_allowed' })
  const field = await show(ToggleField, toggle)
  await field.get('input').setValue(true)
  await settle()
  // The field was mounted without content, so its stored state is off, and the refused change must
  // fall back to that.
  expect(field.get('input').element.checked).toBe(false)
})

test('a switch with a save button waits for it', async () => {
  const field = await show(ToggleField, { ...toggle, submit_on_change: false, can_edit: true })
  // With `submit_on_change` off the switch is locked until the edit button has been clicked.
  expect(field.get('input').element.disabled).toBe(true)
  button('edit')!.click()
  await settle()
  await field.get('input').setValue(true)
  expect(sent()).toEqual([])
  button('save')!.click()
  await settle()
  expect(sent()).toEqual([{ open: true }])
})

const options = [
  { key: '', label: 'None' },
  { key: 'a', label: 'A' },
  { key: 'b', label: 'B' },
]

// Checkbox keys are saved in the order of choosing, not of the options: from `['a']`, B gives a,
// b; the first A takes a away; the second A puts it behind b.
test.each([
  ['radio', 'a', ['B'], 'b'],
  ['radio', 'a', ['Own'], ''],
  ['checkbox', ['a'], ['B', 'A', 'A'], ['b', 'a']],
])('a %s choice of %j, with %j clicked, is saved as %j', async (input_type, content, clicks, saved) => {
  await show(RadioCheckboxField, {
    field_name: 'level',
    path: 'spaces/a',
    can_edit: true,
    allow_custom_option: true,
    custom_option_label: 'Own',
    input_type,
    content,
    options,
  })
  button('edit')!.click()
  await settle()
  for (const name of clicks) {
    const row = [...document.querySelectorAll('[role=dialog] label')].find(
      (label) => label.textContent.trim() === name,
    )
    row!.querySelector('input')!.click()
    await settle()
  }
  button('save')!.click()
  await settle()
  expect(sent()).toEqual([{ level: saved }])
})

test('a list with arrows walks through its options and stops at its ends', async () => {
  const field = await show(SelectField2, {
    value: 2,
    options: [{ key: 1 }, { key: 2 }, { key: 3 }],
    can_edit: true,
    hide_validation: true,
    with_arrows: true,
  })
  button('next')!.click()
  await settle()
  // No path is given here, so the new key is only emitted; 3 is the last option, which disables
  // the arrow.
  expect(field.emitted()).toMatchObject({ change: [[3]], update: [[3]] })
  expect(button('next')!.disabled).toBe(true)
  expect(sent()).toEqual([])
})

test('a page format fills in the sizes, and its three fields are saved together', async () => {
  const field = await show(WidthHeightField, { publication: { $path: 'p', layout_mode: 'print' } })
  expect(field.get('select').element.value).toBe('A4_portrait')
  button('edit')!.click()
  await settle()
  await field.get('select').setValue('A5_landscape')
  // The sizes 210 × 148 survive the change to screen, where no listed format has them, so the
  // select falls to `custom`.
  await field.get('input[value=screen]').setValue()
  expect(field.get('select').element.value).toBe('custom')
  button('save')!.click()
  await settle()
  expect(sent()).toEqual([{ layout_mode: 'screen', page_width: 210, page_height: 148 }])
})
