import { Delta } from 'quill'
import { expect, it } from 'vitest'
import { mergeTexts } from './merge-texts.ts'

const text = (words: string) => new Delta().insert(`${words}\n`)

it.each([
  ['nothing was written here', 'The sea.', 'The sea.', 'A deep blue sea.', 'A deep blue sea.'],
  ['nothing was written elsewhere', 'The sea.', 'The deep sea.', 'The sea.', 'The deep sea.'],
  ['the words arrived before', 'The sea.', 'The sea. It is', 'The sea. It is deep', 'The sea. It is deep'],
  ['all of them arrived', 'The sea.', 'Look! The sea. It is', 'Look! The sea. It is', 'Look! The sea. It is'],
  ['only some of them arrived', 'The sea.', 'The sea. It is deep', 'The sea. It i', 'The sea. It is deep'],
  ['both write', 'The sea.', 'The deep sea.', 'The sea. It is cold.', 'The deep sea. It is cold.'],
  ['one removes, one writes', 'The deep sea.', 'The sea.', 'The deep sea, again.', 'The sea, again.'],
  ['both remove the same', 'The deep sea.', 'The sea.', 'The sea.', 'The sea.'],
  ['an old text comes back', 'A king.', 'A king. And', 'An old king is dead.', 'An old king is dead. And'],
  ['they arrived in another text', 'It is deep.', 'It is deep. So.', 'Too long. So.', 'Too long. So.'],
  ['both start a text', '', 'A title', 'First words', 'First words A title'],
])('%s', (_case, before, mine, theirs, expected) => {
  const merged = mergeTexts({ before: text(before), mine: text(mine), theirs: text(theirs) })
  expect(merged.ops.map(({ insert }) => insert).join('')).toBe(`${expected}\n`)
})

it('keeps formats from both sides', () => {
  const before = text('The sea.')
  const mine = before.compose(new Delta().retain(3, { bold: true }))
  const theirs = before.compose(new Delta().retain(4).retain(3, { italic: true }))
  expect(mergeTexts({ before, mine, theirs })).toEqual(
    new Delta().insert('The', { bold: true }).insert(' ').insert('sea', { italic: true }).insert('.\n'),
  )
})
