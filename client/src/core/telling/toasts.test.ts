/*
 * Checks toasts and button tooltips on fake timers, so that each step lands on an exact
 * millisecond. The list of toasts outlives a test, so those that show toasts let them all run out
 * before they end. The document is emptied after each test too.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { toast, toasts } from './toasts.ts'
import { init_title_popper } from '../page/tooltips.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

it('shows twelve toasts at once, each for its own time', () => {
  for (let i = 1; i <= 13; i++) toast.success(`${i}`)
  // Twelve fill the screen, so '13' and this one wait. Their time starts when the first ones close
  // at 4000 ms: '13' goes at 8000, this one at 10000.
  toast.error('too large', { delay: 6000 })
  expect(toasts).toHaveLength(12)
  vi.advanceTimersByTime(4000)
  expect(toasts.map(({ message }) => message)).toEqual(['13', 'too large'])
  vi.advanceTimersByTime(5000)
  expect(toasts.map(({ message }) => message)).toEqual(['too large'])
  vi.advanceTimersByTime(1000)
  expect(toasts).toHaveLength(0)
})

it('tells a refusal once: the sentence that also says what has failed takes its place', () => {
  for (const message of ['Not allowed', 'Couldn’t be saved\nNot allowed', 'Gone', 'Gone'])
    toast.error(message)
  // 'Not allowed' is a whole line of the second message and gives way to it; of two equal messages
  // the later one stays.
  expect(toasts.map(({ message }) => message)).toEqual(['Couldn’t be saved\nNot allowed', 'Gone'])
  vi.runAllTimers()
})

it('shows the title of a button after a while, in place of the browser', () => {
  init_title_popper()
  document.body.innerHTML = `<button id="a" title=" Save "><i id="in"></i></button><button id="b" title=" "></button>
    <button id="c" title="No" disabled></button>`
  const [a, inside, b, c] = ['a', 'in', 'b', 'c'].map((id) => document.getElementById(id)!) as HTMLElement[]
  const move = (name: string, from: Element, relatedTarget?: Element) =>
    from.dispatchEvent(new MouseEvent(name, { bubbles: true, relatedTarget }))
  const tooltips = () => [...document.querySelectorAll('[role=tooltip]')].map((tip) => tip.textContent)

  move('mouseover', a!)
  // Left after 700 ms, the button shows nothing even later on; 800 ms without leaving are enough.
  vi.advanceTimersByTime(700)
  move('mouseout', a!)
  vi.advanceTimersByTime(1000)
  expect(tooltips()).toEqual([])

  move('mouseover', a!)
  vi.advanceTimersByTime(800)
  expect(tooltips()).toEqual(['Save'])
  // The title is empty while the tooltip shows, which keeps the browser from adding its own, and
  // it comes back afterwards.
  expect([a!.title, a!.getAttribute('aria-labelledby')]).toEqual(['', 'tooltip'])
  // Going to the icon inside the button doesn't count as leaving it.
  move('mouseout', a!, inside)
  expect(tooltips()).toEqual(['Save'])
  document.dispatchEvent(new Event('pointerdown'))
  expect(tooltips()).toEqual([])
  expect(a!.title).toBe('Save')

  // A blank title and a disabled button get no tooltip.
  for (const button of [b!, c!]) move('mouseover', button)
  vi.advanceTimersByTime(1000)
  expect(tooltips()).toEqual([])

  // A tap tells of a mouse as well, and so does whatever appears under the finger.
  a!.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, pointerType: 'touch' }))
  a!.dispatchEvent(new PointerEvent('pointerover', { bubbles: true, pointerType: 'mouse' }))
  move('mouseover', a!)
  vi.advanceTimersByTime(1000)
  expect(tooltips()).toEqual([])
})
