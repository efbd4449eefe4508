/*
 * Checks the text, number, colour and range inputs from the outside: what they show, what they
 * emit while being used, and when they call `onSave`. Most of the care goes into saving exactly
 * once per act, and not at all for values that arrive as props. A prop changes only where a test
 * sets it or feeds an emitted value back, so an input otherwise has to work from what it holds
 * itself.
 */
import { expect, test, vi } from 'vitest'
import { button, settle, show } from '../test-page.ts'
import ColorInput from './ColorInput.vue'
import NumberInput from './NumberInput.vue'
import RangeValueInput from './RangeValueInput.vue'
import TextInput from './TextInput.vue'

test('a text input tells its validity, counts, and hears Enter once', async () => {
  const [onOnEnter, onOnShiftEnter] = [vi.fn(), vi.fn()]
  const input = await show(TextInput, {
    content: 'ab',
    minlength: 3,
    maxlength: 5,
    onOnEnter,
    onOnShiftEnter,
  })
  // The counter reads minimum, present length, maximum, and is written the same way when the
  // bounds are not met, as with 2 here.
  expect(input.text()).toBe('3 ≤ 2 ≤ 5')
  await input.setProps({ content: 'abc' })
  expect(input.emitted('toggleValidity')).toEqual([[false], [true]])
  const box = input.get('input')
  await box.trigger('keydown', { key: 'Enter' })
  await box.trigger('keydown', { key: 'Enter', shiftKey: true })
  // An Enter during composition confirms a word in an input method, so it must not count as
  // sending.
  await box.trigger('keydown', { key: 'Enter', isComposing: true })
  expect(onOnEnter).toHaveBeenCalledOnce()
  expect(onOnShiftEnter).toHaveBeenCalledOnce()
})

test('Enter is left to the form where nobody else hears it', async () => {
  const input = await show(TextInput)
  // The event is built by hand so that `defaultPrevented` can be read afterwards; unless it is
  // cancelable, that would be false in any case.
  const enter = new KeyboardEvent('keydown', { key: 'Enter', cancelable: true })
  input.get('input').element.dispatchEvent(enter)
  expect(enter.defaultPrevented).toBe(false)
})

test('a number is saved by Enter, its button or the erase button, once each', async () => {
  const onSave = vi.fn()
  const input = await show(NumberInput, { value: 5, default_value: 10, onSave })
  await input.get('input').setValue('7')
  expect(input.emitted()).toMatchObject({ 'update:value': [[7]] })
  expect(onSave).not.toHaveBeenCalled()
  await input.get('input').trigger('keyup', { key: 'Enter' })
  button('save')!.click()
  button('erase')!.click()
  // The prop is still 5, so both sevens come from the box; the erase button saves the default, 10.
  expect(onSave.mock.calls).toEqual([[7], [7], [10]])
})

test('a number is saved when the box is left or goes away, and an emptied one comes back', async () => {
  const onSave = vi.fn()
  const input = await show(NumberInput, { value: 5, onSave })
  const box = input.get('input')
  box.element.focus()
  await box.setValue('7')
  // Moving the focus to the input's own save button does not count as leaving the box; otherwise a
  // click there would save twice.
  button('save')!.focus()
  expect(onSave).not.toHaveBeenCalled()
  box.element.focus()
  box.element.blur()
  expect(onSave.mock.calls).toEqual([[7]])
  // The owner confirms 7, which becomes the value that an emptied box returns to.
  await input.setProps({ value: 7 })
  box.element.focus()
  await box.setValue('')
  box.element.blur()
  await settle()
  expect(box.element.value).toBe('7')
  await box.setValue('8')
  // Going away saves the pending 8. The emptied box before it saved nothing, hence two calls in
  // all.
  input.unmount()
  expect(onSave.mock.calls).toEqual([[7], [8]])
})

test.each([
  ['1,5', 1.5],
  ['1.5', 1.5],
  ['-', ''],
  ['', ''],
])('a number typed as %j is %j, and stays on screen as typed', async (text, number) => {
  const onSave = vi.fn()
  // Each emitted number comes back as a prop, 1.5 for `1,5`, and must not rewrite the text that is
  // being typed.
  const input = await show(NumberInput, {
    value: 5,
    onSave,
    'onUpdate:value': (value: unknown) => input.setProps({ value }),
  })
  const box = input.get('input')
  await box.setValue(text)
  await settle()
  expect(box.element.value).toBe(text)
  await box.trigger('keyup', { key: 'Enter' })
  expect(onSave.mock.calls).toEqual([[number]])
})

test('the arrow keys step through numbers, up to their bounds', async () => {
  const input = await show(NumberInput, { value: 0.8, step: 0.1, max: 1 })
  for (let press = 0; press < 3; press++) await input.get('input').trigger('keydown', { key: 'ArrowUp' })
  // The prop stays at 0.8, so the steps build on the input's own number; the third press stops at
  // the maximum but still emits.
  expect(input.emitted('update:value')).toEqual([[0.9], [1], [1]])
})

test('a colour that is switched off stays off when its default comes back as the value', async () => {
  const onSave = vi.fn()
  const input = await show(ColorInput, { value: '#52c5b9', default_value: '#ffffff', onSave })
  const toggle = input.get<HTMLInputElement>('input[type=checkbox]')
  await toggle.setValue(false)
  expect(onSave.mock.calls).toEqual([['#ffffff']])
  // The default arriving here is the echo of switching off, so it must not switch the colour on
  // again; a different colour does.
  await input.setProps({ value: '#ffffff' })
  expect(toggle.element.checked).toBe(false)
  await input.setProps({ value: '#000000' })
  expect(toggle.element.checked).toBe(true)
})

test('a range that is switched off and on again finds its value, and values that arrive are not saved', async () => {
  const onSave = vi.fn()
  const range = await show(RangeValueInput, { value: 0, default_value: 0, max: 10, label: 'Angle', onSave })
  // A value equal to the default starts switched off, with no slider; the 5 that arrives next
  // opens it.
  expect(range.find('input[type=range]').exists()).toBe(false)
  await range.setProps({ value: 5 })
  expect(range.get<HTMLInputElement>('input[type=range]').element.value).toBe('5')
  expect(onSave).not.toHaveBeenCalled()

  const toggle = range.get('input[type=checkbox]')
  await toggle.setValue(false)
  // The owner's answer to switching off must not overwrite the remembered 5, which switching on
  // saves again.
  await range.setProps({ value: 0 })
  await toggle.setValue(true)
  expect(onSave.mock.calls).toEqual([[0], [5]])
})

test('a range whose default is no value of its own does something as soon as it is switched on', async () => {
  const onSave = vi.fn()
  // The value 0 lies below `min`, so switching on needs a start of its own: `first_value`, which
  // is saved at once.
  const range = await show(RangeValueInput, { value: 0, first_value: 10, min: 3, max: 20, onSave })
  await range.get('input[type=checkbox]').setValue(true)
  expect(onSave.mock.calls).toEqual([[10]])
  expect(range.get<HTMLInputElement>('input[type=range]').element.value).toBe('10')
})

test('a range without a toggle is open and saves nothing by itself', async () => {
  const onSave = vi.fn()
  const range = await show(RangeValueInput, { can_toggle: false, default_value: 100, onSave })
  expect(range.find('input[type=range]').exists()).toBe(true)
  expect(onSave).not.toHaveBeenCalled()
})

test('a colour is saved where the picker rests, and only when somebody chose it', async () => {
  const onSave = vi.fn()
  const input = await show(ColorInput, { value: '#000000', onSave })
  vi.useFakeTimers()
  await input.setProps({ value: '#b0bded' })
  vi.advanceTimersByTime(1000)
  expect(onSave).not.toHaveBeenCalled()

  const picker = input.get('input[type=color]')
  // Each pick starts the wait of 500 ms afresh, so only the last of the three colours is saved.
  for (const color of ['#111111', '#222222', '#333333']) await picker.setValue(color)
  vi.advanceTimersByTime(499)
  expect(onSave).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect(onSave.mock.calls).toEqual([['#333333']])

  await picker.setValue('#444444')
  // Unmounting saves the waiting colour at once; the faked clock has not moved since the pick.
  input.unmount()
  vi.useRealTimers()
  expect(onSave.mock.lastCall).toEqual(['#444444'])
})

test('a colour switched off has none, and comes back', async () => {
  const onSave = vi.fn()
  const input = await show(ColorInput, { value: '#52c5b9', onSave })
  await input.get('input[type=checkbox]').setValue(false)
  // The owner no longer has the colour, so the input itself must remember it for switching on.
  await input.setProps({ value: '' })
  await input.get('input[type=checkbox]').setValue(true)
  await settle()
  expect(onSave.mock.calls).toEqual([[undefined], ['#52c5b9']])
})
