/*
 * Tries out the frame that dialogs share: where the focus goes, what Escape does, and how unsaved
 * changes are asked about. Tests that need a way in and out use `screen`, which opens the dialog
 * from a button and removes it when it asks to be closed. Others mount dialogs directly to look at
 * several at once, or at how the page is held back.
 */
import { expect, test, vi } from 'vitest'
import { defineComponent, h, ref } from 'vue'
import { hub } from '@/core/hub.ts'
import { in_hand } from '@/core/page/in-hand.ts'
import { button, settle, show } from '../test-page.ts'
import BaseModal2 from './BaseModal2.vue'
import { askAboutChanges } from './open-frames.ts'

/**
 * Goes up and down with the events of the hub, so it shows that each opening is followed by one
 * closing. The question about changes is a dialog too and counts as well.
 */
let opened = 0
hub.on('modal.is_opened', () => opened++)
hub.on('modal.is_closed', () => opened--)

/** A screen that opens a dialog and removes it when the dialog asks. */
async function screen(props: Record<string, unknown>) {
  const is_open = ref(false)
  await show(
    defineComponent(() => () => [
      h('button', { id: 'opener', onClick: () => (is_open.value = true) }),
      // a text that somebody wrote to have our dialogs
      h('p', h('i', { id: 'destination' })),
      is_open.value &&
        h(BaseModal2, { title: 'Edit', ...props, onClose: () => (is_open.value = false) }, () =>
          h('input', { autofocus: true }),
        ),
    ]),
  )
  const opener = document.querySelector<HTMLElement>('#opener')!
  // `click()` called from a script does not move the focus, so the opener needs it first.
  // Otherwise there would be nothing to give it back to.
  opener.focus()
  opener.click()
  await settle()
  return { is_open }
}

async function press(key: string) {
  window.dispatchEvent(new KeyboardEvent('keyup', { key }))
  await new Promise((done) => setTimeout(done, 420))
  await settle()
}

const dialogs = () => document.querySelectorAll('[role=dialog]').length

test('takes the focus, closes on Escape and gives the focus back', async () => {
  const { is_open } = await screen({})
  // The dialog is drawn outside `#app`, and so not in the `#destination` that the text in there
  // brings along.
  expect(document.querySelector('#app [role=dialog]')).toBeNull()
  expect(document.activeElement?.tagName).toBe('INPUT')
  expect(opened).toBe(1)
  await press('a')
  expect(is_open.value).toBe(true)
  await press('Escape')
  expect([is_open.value, opened]).toEqual([false, 0])
  expect(document.activeElement?.id).toBe('opener')
})

test('asks about unsaved changes, and Escape answers the question only', async () => {
  const { is_open } = await screen({ confirm_before_closing: true })
  // `dispatchEvent` returns false once a listener has prevented the event, which is how a page
  // asks the browser not to leave.
  const holdsPage = () => !window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  expect(holdsPage()).toBe(true)
  await press('Escape')
  expect([dialogs(), opened]).toEqual([2, 2])
  await press('Escape')
  expect([dialogs(), is_open.value]).toEqual([1, true])

  await press('Escape')
  button('discard_changes')!.click()
  // Once the changes are discarded nothing may ask again, even before the dialog has gone.
  expect([askAboutChanges(), holdsPage()]).toEqual([false, false])
  // No dialog answers to an empty key: only the wait in `press` is needed here.
  await press('')
  expect([is_open.value, opened]).toEqual([false, 0])
})

test('keeps a page that has moved on the screen for as long as it holds changes', async () => {
  const has_changes = ref(false)
  const dialog = () => h(BaseModal2, { confirm_before_closing: has_changes.value })
  const view = await show(defineComponent(() => dialog))
  const held = [in_hand.value]
  for (const has of [true, false, true]) {
    has_changes.value = has
    await settle()
    held.push(in_hand.value)
  }
  // Taken away while it still holds changes, the dialog must give back its count, or the page
  // would be held for good. Hence the last 0.
  view.unmount()
  expect([...held, in_hand.value]).toEqual([0, 1, 0, 1, 0])
})

test('offers to save the changes to a user who can', async () => {
  const onSave = vi.fn()
  const { is_open } = await screen({ confirm_before_closing: true, onSave })
  await press('Escape')
  button('save')!.click()
  await settle()
  // Saving closes the question but not the dialog, which is left to whoever handles `onSave`.
  expect([onSave.mock.calls.length, dialogs(), is_open.value]).toEqual([1, 1, true])
})

test('of dialogs on each other, the one in sight asks first', async () => {
  const [below, above] = [vi.fn(), vi.fn()]
  await show(() => [below, above].map((onSave) => h(BaseModal2, { confirm_before_closing: true, onSave })))
  // Both hold changes, but `findLast` starts with the uppermost and stops at the first that asks,
  // so only one question appears and its button saves `above`.
  expect(askAboutChanges()).toBe(true)
  await settle()
  button('save')!.click()
  expect([below.mock.calls.length, above.mock.calls.length]).toEqual([0, 1])
})

test('stays when it may not be closed', async () => {
  const { is_open } = await screen({ is_closable: false })
  await press('Escape')
  expect([button('close'), is_open.value, dialogs()]).toEqual([undefined, true, 1])
})
