/*
 * Presses first a slider inside a mounted box, then the box's text, and checks that only the
 * second press starts a drag.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import DdrBox from './DdrBox.vue'

test('a press on the box takes it, and leaves the field in which one typed; one on a slider in it is the slider’s', async () => {
  // Focus works only on elements in the document, so the field stands there and the box is
  // attached beside it.
  document.body.innerHTML = '<input id="field" /><div id="page"></div>'
  const field = document.querySelector<HTMLInputElement>('#field')!
  const box = mount(DdrBox, {
    props: { value: { x: 0, y: 0, width: 300, height: 200, rotation: 0 } },
    slots: { default: '<p>A film</p><input type="range">' },
    attachTo: '#page',
  })
  field.focus()
  await box.get('input').trigger('pointerdown', { button: 0 })
  expect(box.emitted('dragstart')).toBeUndefined()
  await box.get('p').trigger('pointerdown', { button: 0 })
  expect(box.emitted('dragstart')).toHaveLength(1)
  expect(document.activeElement).not.toBe(field)
  box.unmount()
})
