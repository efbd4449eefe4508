/*
 * Asks three paragraphs in panes, one pane nested in another, whether a Delete key is meant for
 * them. The area used last is remembered across tests, but each test builds the page anew, and an
 * area that is no longer on the page counts for nothing.
 */
import { beforeEach, expect, test } from 'vitest'
import { isKeyFor } from './whose-key.ts'

const get = (id: string) => document.getElementById(id)!
const hear = () =>
  ['library', 'page', 'text'].filter(
    (id) => get(id) && isKeyFor(get(id), new KeyboardEvent('keydown', { key: 'Delete' })),
  )

beforeEach(() => {
  document.body.innerHTML = `
    <main tabindex="-1">
      <button id="bar">Bar</button>
      <div class="splitpanes">
        <div class="splitpanes__pane" id="left"><p id="library"></p></div>
        <div class="splitpanes__pane" id="right">
          <p id="page"></p>
          <div class="splitpanes"><div class="splitpanes__pane"><p id="text"></p></div></div>
        </div>
      </div>
    </main>`
})

test.each([
  ['library', ['library']],
  ['page', ['page', 'text']],
  ['text', ['page', 'text']],
])('after a press on the bare ground of the %s, keys go to %j', (ground, hearing) => {
  expect(hear()).toEqual(['library', 'page', 'text'])
  get(ground).dispatchEvent(new Event('pointerdown', { bubbles: true }))
  // nothing there takes the focus, so the page itself does
  document.querySelector('main')!.focus()
  // A pane and those inside it hear together: a press on text is remembered as the inner pane,
  // which the pane of page contains.
  expect(hear()).toEqual(hearing)
  // The bar lies in no pane, so focusing it leaves the last area as it was.
  get('bar').focus()
  expect(hear()).toEqual(hearing)
})

test('keys go to the others once the area of the last press is closed', () => {
  get('library').dispatchEvent(new Event('pointerdown', { bubbles: true }))
  get('left').remove()
  expect(hear()).toEqual(['page', 'text'])
})
