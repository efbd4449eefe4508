import Quill, { Delta } from 'quill'
import { expect, it } from 'vitest'
import './formats.ts'

it.each([
  ['the rest of a word, behind its beginning', 'The s', 'ea', ' Look!', 'The sea Look!'],
  ['a word, behind what a friend has begun', 'The', ' sea', ' Look!', 'The Look! sea'],
  ['a text, behind what a friend has begun anew', '', 'The sea.', 'Look! ', 'Look! The sea.'],
  ['a word, behind the one that a friend is still writing', 'The s', ' sea', 'ky', 'The sky sea'],
])('brings back %s', (_what, text, typed, friend, expected) => {
  const quill = new Quill(document.createElement('div'), { modules: { history: { userOnly: true } } })
  quill.setText(text, 'silent')
  quill.insertText(text.length, typed, 'user')
  quill.history.undo()
  for (const [place, letter] of [...friend].entries())
    quill.updateContents(new Delta().retain(text.length + place).insert(letter), 'api')
  quill.history.redo()
  expect(quill.getText()).toBe(`${expected}\n`)
  quill.history.undo()
  expect(quill.getText()).toBe(`${text}${friend}\n`)
})
