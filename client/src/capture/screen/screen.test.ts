/*
 * Sends key presses and typed values to mounted capture components and looks at what they report.
 * Key presses go through `press`, which imitates a whole stroke, and results are read from a list
 * of heard keys or from the events a component has emitted.
 */
import { expect, test } from 'vitest'
import { defineComponent, h, ref } from 'vue'
import { button, settle, show } from '@/kit/test-page.ts'
import MediaValidationButtons from '../keeping/MediaValidationButtons.vue'
import CaptureDurationModal from './CaptureDurationModal.vue'
import { useCaptureKeys, type CaptureKey } from './useCaptureKeys.ts'

async function press(key: string, target: Element = document.body, options: KeyboardEventInit = {}) {
  // Both halves are needed: `useCaptureKeys` acts on keyup, but notes on keydown whether somebody
  // else has taken the key. The events bubble because it listens on the document.
  for (const name of ['keydown', 'keyup'])
    target.dispatchEvent(new KeyboardEvent(name, { key, bubbles: true, cancelable: true, ...options }))
  await settle()
}

test('keys belong to whatever wants them before the camera does', async () => {
  const heard: CaptureKey[] = []
  const Camera = defineComponent(() => {
    const view = ref<HTMLElement | null>(null)
    useCaptureKeys(view, (key) => heard.push(key))
    return () => h('div', { ref: view }, [h('input'), h('button', { id: 'gear' })])
  })
  const pane = (content: unknown) => h('div', { class: 'splitpanes__pane' }, [content as never])
  await show(() => h('div', { class: 'splitpanes' }, [pane(h(Camera)), pane(h('p', { id: 'library' }))]))
  const [field, gear, library] = ['input', '#gear', '#library'].map((name) => document.querySelector(name)!)

  for (const key of ['a', ' ', 'ArrowLeft', 'Delete', 'A', 'x']) await press(key)
  // `A` and `x` aren't in the table of keys, so six strokes leave four entries. `splice(0)` also
  // empties the list for the next check.
  expect(heard.splice(0)).toEqual(['press', 'press', 'previous', 'remove'])
  await press('a', field)
  await press(' ', gear)
  await press('a', document.body, { ctrlKey: true })
  expect(heard).toEqual([])
  // A button keeps the space bar for itself, but not a letter.
  await press('a', gear)
  expect(heard.splice(0)).toEqual(['press'])

  // A press of the pointer in the other pane moves the keys there, so an arrow that would mean
  // `next` is no longer heard.
  library!.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  await press('ArrowRight')
  expect(heard).toEqual([])
})

// The choice starts at `save` and stops at either end: the second `w` stays on `cancel`, and the
// third `s` stays on `save_and_fav`.
test.each([
  { keys: [' '], chosen: 'save' },
  { keys: ['w', 'w', 'a'], chosen: 'cancel' },
  { keys: ['w', 's', 's', 's', 'q'], chosen: 'save_and_fav' },
])('$keys mean $chosen', async ({ keys, chosen }) => {
  const buttons = await show(MediaValidationButtons, { can_add_to_fav: true })
  for (const key of keys) await press(key)
  expect(['cancel', 'save', 'save_and_fav'].filter((name) => buttons.emitted(name))).toEqual([chosen])
})

test.each([
  { mode: 'delay', typed: '75', saved: 60 },
  { mode: 'delay', typed: '', saved: 1 },
  { mode: 'timelapse', typed: '5000', saved: 5000 },
  { mode: 'timelapse', typed: '2.5', saved: 2 },
])('$typed seconds of $mode are saved as $saved', async ({ mode, typed, saved }) => {
  const dialog = await show(CaptureDurationModal, { mode, value: 5 })
  const box = document.querySelector('input')!
  box.value = typed
  // Setting `value` from a script fires no event, so the dialog has to be told.
  box.dispatchEvent(new Event('input'))
  button('set_timer')!.click()
  expect(dialog.emitted('save')).toEqual([[saved]])
})
