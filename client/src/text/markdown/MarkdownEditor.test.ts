/*
 * Mounts the editor in the real document, so that the search after unmounting would find anything
 * that stayed there.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import MarkdownEditor from './MarkdownEditor.vue'

it('shows markdown as it reads, and leaves nothing behind', () => {
  const editor = mount(MarkdownEditor, { attachTo: document.body })
  expect(editor.get('[contenteditable=true] h1').text()).toBe('Title')
  editor.unmount()
  expect(document.querySelector('[contenteditable]')).toBeNull()
})
