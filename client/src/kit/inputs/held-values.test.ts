/*
 * Checks inputs that hold a value of their own while the owner's value changes or a save is still
 * under way. `slowOwner` turns each save into an open promise that the test ends or fails by hand,
 * which fixes the order of user acts, arriving props and answers. The tests then compare what the
 * element shows with what was handed to `onSave`.
 */
import type { VueWrapper } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { toasts } from '@/core/telling/toasts.ts'
import { settle, show } from '../test-page.ts'
import ColorInput from './ColorInput.vue'
import NumberInput from './NumberInput.vue'
import RangeValueInput from './RangeValueInput.vue'

/** `setValue` is a whole act: it moves the slider and lets it go. */
const slider = (page: VueWrapper) => page.get<HTMLInputElement>('input[type=range]')
const box = (page: VueWrapper) => page.get<HTMLInputElement>('input[type=text]')

/** Stores a value when the test says so, and not before. */
function slowOwner() {
  const saves: { value: unknown; end: () => void; fail: () => void }[] = []
  const onSave = (value: unknown) =>
    new Promise<void>((end, fail) => saves.push({ value, end, fail: () => fail({ code: 'not_allowed' }) }))
  return { saves, onSave }
}

test('a slider that is being dragged stays in the hand, and is stored where it was let go', async () => {
  const { saves, onSave } = slowOwner()
  const page = await show(RangeValueInput, { value: 105, max: 360, onSave })
  // Setting the element and firing only `input` keeps the drag going; the `change` further down is
  // the moment of letting go.
  slider(page).element.value = '200'
  await slider(page).trigger('input')
  await page.setProps({ value: 90 })
  expect(slider(page).element.value).toBe('200')
  slider(page).element.value = '292'
  await slider(page).trigger('input')
  await slider(page).trigger('change')
  expect(saves.map(({ value }) => value)).toEqual([292])
})

test('quick steps all count, though each answer comes late', async () => {
  const { saves, onSave } = slowOwner()
  const page = await show(RangeValueInput, { value: 10, max: 360, onSave })
  // Each press starts from the number on screen, so a slider that jumped back would make the next
  // step too small.
  const press = () => slider(page).setValue(slider(page).element.valueAsNumber + 1)
  await press()
  await press()
  await press()
  // 11 is merely the echo of the first of three presses. The slider has to stay at 13, so that the
  // fourth press leads to 14.
  await page.setProps({ value: 11 })
  saves[0]!.end()
  await settle()
  await press()
  expect(slider(page).element.value).toBe('14')
  saves[1]!.end()
  await settle()
  expect(saves.at(-1)!.value).toBe(14)
})

test('the answer to an earlier save is no news, also when its owner told nothing of storing', async () => {
  const page = await show(RangeValueInput, { value: 10, max: 360, onSave: () => undefined })
  for (const value of [11, 12]) await slider(page).setValue(value)
  // Without a promise to wait for, an echo can only be told by its value: 11 was sent earlier and
  // is passed over, while 50 was never sent and is shown.
  await page.setProps({ value: 11 })
  expect(slider(page).element.value).toBe('12')
  await page.setProps({ value: 12 })
  await page.setProps({ value: 50 })
  expect(slider(page).element.value).toBe('50')
})

test('a half-typed number is not mixed with one that arrives', async () => {
  const page = await show(NumberInput, { value: 5 })
  // Neither Enter nor leaving the box follows, so the typing is unfinished when 7 arrives.
  await box(page).setValue('12')
  await page.setProps({ value: 7 })
  expect(box(page).element.value).toBe('12')
})

test('a colour from elsewhere is not saved as one that was picked', async () => {
  const onSave = vi.fn()
  const page = await show(ColorInput, { value: '#000000', onSave })
  // The picked colour is saved after a pause, so the clock is faked to let the white one arrive
  // within it.
  vi.useFakeTimers()
  await page.get('input[type=color]').setValue('#111111')
  await page.setProps({ value: '#ffffff' })
  vi.advanceTimersByTime(500)
  vi.useRealTimers()
  expect(onSave.mock.calls).toEqual([['#111111']])
})

test('after a save that failed, the stored value shows again', async () => {
  const { saves, onSave } = slowOwner()
  const page = await show(RangeValueInput, { value: 105, max: 360, onSave })
  await slider(page).setValue(292)
  expect(slider(page).element.value).toBe('292')
  saves[0]!.fail()
  await settle()
  expect(slider(page).element.value).toBe('105')
  // The single toast joins the general message with the reason, which comes from the `not_allowed`
  // code of the rejection.
  expect(toasts.map(({ message }) => message)).toEqual(['couldntbesaved\naction_not_allowed'])
})

test('the box beside a slider keeps the focus after Enter', async () => {
  const page = await show(RangeValueInput, {
    value: 105,
    max: 360,
    // The owner hands the saved value straight back as a prop. `page` is read only when a save
    // happens, after `show` has returned it.
    onSave: (value: number) => page.setProps({ value }),
  })
  const focused = box(page).element
  focused.focus()
  await box(page).setValue('200')
  await box(page).trigger('keyup', { key: 'Enter' })
  await settle()
  // The very same element is compared, so a box that was rendered anew would fail even if it had
  // the focus.
  expect(document.activeElement).toBe(focused)
  expect(slider(page).element.value).toBe('200')
})
