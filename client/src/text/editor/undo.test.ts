/*
 * Plays a friend's changes into an editor between an undo and a redo, and checks where the words
 * or the picture come back. Local edits are made as user and the friend's as api, because the
 * history records only the former and merely shifts its steps for the latter.
 */
import Quill, { Delta } from 'quill'
import { expect, it } from 'vitest'
import './formats.ts'

it.each([
  ['the rest of a word, behind its beginning', 'The s', 'ea', ' Look!', 'The sea Look!'],
  ['a word, behind what a friend has begun', 'The', ' sea', ' Look!', 'The Look! sea'],
  ['a text, behind what a friend has begun anew', '', 'The sea.', 'Look! ', 'Look! The sea.'],
  ['a word, behind the one that a friend is still writing', 'The s', ' sea', 'ky', 'The sky sea'],
  ['a text, behind the word that a friend began right before it', 'Loo', 'The sea.', 'k! ', 'Look! The sea.'],
])('brings back %s', (_what, text, typed, friend, expected) => {
  const quill = new Quill(document.createElement('div'), { modules: { history: { userOnly: true } } })
  // Silent changes don't reach the history, so the first undo takes away just what was typed.
  quill.setText(text, 'silent')
  quill.insertText(text.length, typed, 'user')
  quill.history.undo()
  // Letters arrive one by one, as from somebody typing, so the waiting step is moved anew for
  // each.
  for (const [place, letter] of [...friend].entries())
    quill.updateContents(new Delta().retain(text.length + place).insert(letter), 'api')
  quill.history.redo()
  expect(quill.getText()).toBe(`${expected}\n`)
  quill.history.undo()
  expect(quill.getText()).toBe(`${text}${friend}\n`)
})

it('brings back a picture, as often as one likes, before what a friend wrote in its place', () => {
  const quill = new Quill(document.createElement('div'), { modules: { history: { userOnly: true } } })
  quill.insertEmbed(0, 'media', { type: 'image', meta_filename: 'sea.jpeg.txt' }, 'silent')
  quill.deleteText(0, 1, 'user')
  for (const [place, letter] of [...'Look!'].entries())
    quill.updateContents(new Delta().retain(place).insert(letter), 'api')
  // The second round shows that the moved step survives being undone and redone.
  for (let times = 0; times < 2; times++) {
    quill.history.undo()
    expect(quill.getContents().ops).toMatchObject([{ insert: { media: {} } }, { insert: 'Look!\n' }])
    quill.history.redo()
    expect(quill.getContents().ops).toEqual([{ insert: 'Look!\n' }])
  }
})
