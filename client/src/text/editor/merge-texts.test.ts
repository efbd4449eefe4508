/*
 * Pins down how two versions of a text that grew from the same former one are joined. The cases go
 * from single sentences to tables, medias, formats and a long text, and compare whole documents,
 * so a lost, doubled or misplaced letter fails them. Where both sides add at the same place, the
 * expected text has theirs first and mine behind it.
 */
import { Delta } from 'quill'
import { expect, it } from 'vitest'
import { changeBetween, hasAll, mergeTexts } from './merge-texts.ts'

/**
 * An editor's document ends with a line break, so even the empty text is one letter long here.
 */
const text = (words: string) => new Delta().insert(`${words}\n`)

// The columns are the case, the former text, mine, theirs and the merged text. In 'all write in
// one line' both share ' b.', which must come once, then theirs ' d.' goes before mine ' c.'.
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
  ['all write in one line', 'All: a.', 'All: a. b. c.', 'All: a. b. d.', 'All: a. b. d. c.'],
  ['others went on in front', 'One.', 'Two. One.', 'Three. Two. One.', 'Three. Two. One.'],
  ['one has half a word of the other', 'All:', 'All: be', 'All: ben. And', 'All: ben. And'],
  ['both start a text', '', 'A title', 'First words', 'First words\nA title'],
  [
    'both write another one',
    'The sea.',
    'Once a fox lived.',
    'A king died.',
    'A king died.\nOnce a fox lived.',
  ],
  [
    'each writes in a line of their own',
    'Ana:\nBen:',
    'Ana: was in the wood\nand saw a fox\nBen:',
    'Ana:\nBen: was in the wood\nand saw a bear',
    'Ana: was in the wood\nand saw a fox\nBen: was in the wood\nand saw a bear',
  ],
])('%s', (_case, before, mine, theirs, expected) => {
  const merged = mergeTexts({ before: text(before), mine: text(mine), theirs: text(theirs) })
  expect(merged).toEqual(text(expected))
})

// Here the former text comes first and the present one second, while `hasAll` takes them the other
// way round. Further letters do no harm, but a missing one does: 'fo' doesn't hold 'fox'.
it.each([
  ['others finished a word', 'All: a fo', 'All: a fox. And', true],
  ['a word is gone', 'All: a fox', 'All: a', false],
  ['the text is from before the end of a word', 'All: a fox', 'All: a fo', false],
  ['a line is gone', 'All: a fox\nBen:', 'All: a fox', false],
])('knows whether a former text is still there: %s', (_case, former, now, is_there) => {
  expect(hasAll(text(now), text(former))).toBe(is_there)
})

// Both sides are beginnings of the same typed words, so the longer one is the right answer. From
// 'the ', mine 'the two' and theirs 'the two then' must not give 'two' twice. The words share
// letters on purpose of the check: 'the' also begins 'then', where a comparison could match the
// wrong place.
it('has all words once, wherever the writer was when each of the others last heard of them', () => {
  const typed = 'the two then'
  const places = [...typed, ''].map((_letter, place) => place)
  const texts = places.map((end) => text(typed.slice(0, end)))
  for (const place of places)
    for (const mine of texts.slice(place))
      for (const theirs of texts.slice(place)) {
        const longer = mine.length() > theirs.length() ? mine : theirs
        expect(mergeTexts({ before: texts[place]!, mine, theirs })).toEqual(longer)
      }
})

it('keeps a table together, and a media whole', () => {
  const cell = (row: string, words: string) => [
    { insert: words },
    { insert: '\n', attributes: { table: row } },
  ]
  // Rows are named by their position, so the same row has the same name in all four texts.
  const table = (...rows: string[]) => rows.flatMap((words, n) => cell(`row-${n}`, words))
  const media = { insert: { media: { meta_filename: 'a.jpg.meta.txt' } } }
  // `push` joins neighbouring inserts with equal attributes, such as 'New\n' and 'fox'. Without
  // that, equal texts could differ in their pieces and fail `toEqual`.
  const [before, mine, theirs, both] = [
    table('fox', 'bear'),
    [...table('fox one', 'bear'), media],
    [{ insert: 'New\n' }, ...table('fox', 'bear two')],
    [{ insert: 'New\n' }, ...table('fox one', 'bear two'), media],
  ].map((ops) => [...ops, { insert: 'end\n' }].reduce((text, op) => text.push(op), new Delta())) as [
    Delta,
    Delta,
    Delta,
    Delta,
  ]
  expect(mergeTexts({ before, mine, theirs })).toEqual(both)
})

it('a text of 20,000 letters that others wrote anew is there within a blink', () => {
  // The numbers repeat after 3001 words, so the last 999 occur twice and offer false matches; the
  // text is still the same on every run.
  const words = Array.from({ length: 4000 }, (_, n) => `${(n * 7919) % 3001}${n % 12 ? ' ' : '.\n'}`)
  const [before, theirs] = [text(words.join('')), text(words.toReversed().join(''))]
  const began = performance.now()
  const merged = mergeTexts({ before, mine: before, theirs })
  // With mine unchanged the merge has to equal theirs, and the change is applied to the former
  // text to prove `changeBetween` as well. Its time counts towards the limit below.
  expect(before.compose(changeBetween(before, merged))).toEqual(theirs)
  expect(performance.now() - began).toBeLessThan(2000)
})

it('keeps formats from both sides', () => {
  const before = text('The sea.')
  // Mine makes letters 0 to 3 bold and theirs letters 4 to 7 italic, so the words stay equal and
  // only the looks have to be joined.
  const mine = before.compose(new Delta().retain(3, { bold: true }))
  const theirs = before.compose(new Delta().retain(4).retain(3, { italic: true }))
  expect(mergeTexts({ before, mine, theirs })).toEqual(
    new Delta().insert('The', { bold: true }).insert(' ').insert('sea', { italic: true }).insert('.\n'),
  )
})
