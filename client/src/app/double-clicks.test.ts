/*
 * Plays a double click on a page that changes between its two clicks, and counts the clicks that
 * reach the new first button.
 */
import { expect, test } from 'vitest'
import { stopStrayClicks } from './double-clicks.ts'

// The listeners sit on the window and serve all cases; each case starts with a first press, which
// resets what they remember.
stopStrayClicks()

const button = (name: string) => Object.assign(document.createElement('button'), { textContent: name })

test.each([
  ['the line below, which moves up, stays', 'Remove', (_first: Element) => {}, 0],
  ['an arrow made anew leads on', 'Next', (first: Element) => first.after(button('Next')), 1],
  [
    'what else has come waits for a click of its own',
    'Open',
    (first: Element) => first.after(button('OK')),
    0,
  ],
])('of a double click, %s', (_what, name, change, clicks) => {
  document.body.replaceChildren(button(name), button(name))
  let heard = 0
  // `detail` is the browser's count of clicks in quick succession.
  for (const detail of [1, 2]) {
    const target = document.querySelector('button')!
    for (const type of ['mousedown', 'click'])
      target.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, detail }))
    if (detail === 2) break
    change(target)
    target.remove()
    // Listens only from here on, so the first click is never counted.
    document.querySelector('button')!.addEventListener('click', () => heard++)
  }
  expect(heard).toBe(clicks)
})
