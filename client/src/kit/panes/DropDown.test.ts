/*
 * Drives the menu by clicks, keys and a resting pointer, and reads its state from aria-expanded on
 * the trigger. Time is faked, so hover delays are stepped through by hand; promises stay real, and
 * awaiting one lets the page catch up. Real timers return after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { h } from 'vue'
import { show } from '../test-page.ts'
import DropDown from './DropDown.vue'

afterEach(() => void vi.useRealTimers())

async function menu(props: object = {}) {
  const wrapper = await show(() => h(DropDown, props, () => h('button', { id: 'entry' }, 'Share')))
  // Only after mounting, and only these two functions, so nothing that mounting waits for is held
  // up.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const trigger = wrapper.get('button')
  return {
    trigger,
    root: wrapper.get('._dropDown'),
    /** Drawn once the menu was open. */
    entry: () => wrapper.get('#entry'),
    isOpen: () => trigger.attributes('aria-expanded') === 'true',
  }
}

test('opens and closes by clicks, and Escape gives the focus back', async () => {
  const { trigger, entry, isOpen } = await menu()
  const label = document.body.appendChild(document.createElement('label'))
  // The click never bubbles beyond the label, yet the menu has to notice a click outside and
  // close.
  label.addEventListener('click', (event) => event.stopPropagation())
  const seen = []
  for (const press of [
    () => trigger,
    () => trigger,
    () => trigger,
    entry,
    () => trigger,
    () => ({ element: label }),
  ]) {
    press().element.dispatchEvent(new MouseEvent('click', { bubbles: true }))
    await Promise.resolve()
    seen.push(isOpen())
  }
  // In order: the trigger opens, closes and opens, the entry closes, the trigger opens, and the
  // label outside closes.
  expect(seen).toEqual([true, false, true, false, true, false])

  await trigger.trigger('click')
  window.dispatchEvent(new KeyboardEvent('keyup', { key: 'Escape' }))
  await Promise.resolve()
  expect([isOpen(), document.activeElement]).toEqual([false, trigger.element])
})

test('has its focus back before an entry opens a dialog, which will return it there', async () => {
  const { trigger, entry } = await menu()
  await trigger.trigger('click')
  // Notes who has the focus at the very moment the entry hears its click, since looking afterwards
  // would be too late for a dialog opened by that click.
  const focused = new Promise((tell) =>
    entry().element.addEventListener('click', () => tell(document.activeElement)),
  )
  ;(entry().element as HTMLElement).focus()
  await entry().trigger('click')
  expect(await focused).toBe(trigger.element)
})

test('a resting pointer opens it, and the click that follows is forgiven', async () => {
  const { trigger, root, isOpen } = await menu({ hover: true, interactive: false })
  const after = async (ms: number) => {
    vi.advanceTimersByTime(ms)
    await Promise.resolve()
    return isOpen()
  }
  await root.trigger('mouseenter')
  // One millisecond short of the 100 that open it. Leaving now must also call the opening off, so
  // 600 more change nothing.
  expect(await after(99)).toBe(false)
  await root.trigger('mouseleave')
  expect(await after(600)).toBe(false)

  await root.trigger('mouseenter')
  expect(await after(100)).toBe(true)
  await trigger.trigger('click')
  // The pointer has just opened the menu, so a click on the trigger must not close it at once.
  expect(isOpen()).toBe(true)
  await root.trigger('mouseleave')
  // Coming back after 400 ms calls off the closing, so the menu is still open 600 ms later. Left
  // for 500 ms without a return, it closes.
  await after(400)
  await root.trigger('mouseenter')
  expect(await after(600)).toBe(true)
  await root.trigger('mouseleave')
  expect(await after(500)).toBe(false)
})

test('a browser that can’t lift the menu above the page draws it at its end, and a click on it is none outside', async () => {
  const liftable = Object.getOwnPropertyDescriptor(HTMLElement.prototype, 'popover')!
  // Without this property the browser looks like one that lacks popovers. It is put back before
  // the first expectation, so a failing one doesn't leave it missing for other tests.
  Reflect.deleteProperty(HTMLElement.prototype, 'popover')
  const { trigger, isOpen } = await menu()
  await trigger.trigger('click')
  Object.defineProperty(HTMLElement.prototype, 'popover', liftable)
  // Sought in the whole document, because the menu is now drawn away from its trigger.
  const entry = document.querySelector<HTMLElement>('#destination #entry')!
  entry.focus()
  expect(isOpen()).toBe(true)
  entry.click()
  await Promise.resolve()
  expect([isOpen(), document.activeElement]).toEqual([false, trigger.element])
})
