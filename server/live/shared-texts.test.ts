/*
 * Pins down three things about shared texts: how paths and ids map to each other, which inserts
 * and attributes the rich text type refuses, and that crossing changes converge. The type is used
 * as the editors' synchronisation would use it, through `create`, `apply` and `transform`, with
 * plain objects for texts and changes.
 */
import quillDelta from 'quill-delta'
import { describe, expect, it } from 'vitest'
import { fileOfSharedText, richText, sharedTextId, type Change } from '#common/shared-texts.ts'

const Delta = quillDelta.default
const type = richText(Delta)

describe('the id of a shared text', () => {
  it('is the escaped path, however the path and the id are written', () => {
    const path = "spaces/l'été/a.txt.meta.txt"
    const id = "spaces%2Fl'%C3%A9t%C3%A9%2Fa.txt.meta.txt"
    expect(sharedTextId(path)).toBe(id)
    expect(sharedTextId(`/${path}`)).toBe(id)
    // `encodeURIComponent` leaves an apostrophe alone, but other programs send it as %27, and both
    // must lead to the same file. A lone % is no valid escape and gives undefined instead of an
    // error.
    expect(fileOfSharedText(id.replace("'", '%27'))).toBe(path)
    expect(fileOfSharedText('%')).toBeUndefined()
  })
})

it('a text holds nothing at which editors fail', () => {
  const text = { ops: [{ insert: 'The sea.\n' }] }
  // Returns a function, as `toThrow` has to make the call itself; an `insert` in `piece` replaces
  // the letter.
  const write = (piece: object) => () => type.apply(text, { ops: [{ insert: 'a', ...piece }] })
  expect(write({ attributes: { bold: true } })).not.toThrow()
  expect(write({ attributes: { text: true } })).toThrow()
  expect(write({ insert: '\n', attributes: { header: '2' } })).not.toThrow()
  for (const header of [-1, 7, '9', 1.5]) expect(write({ insert: '\n', attributes: { header } })).toThrow()
  expect(write({ insert: { iframe: 'x' } })).toThrow()
})

it('a text holds no lists of empty things, which take many times the memory that they count for', () => {
  const text = { ops: [{ insert: 'The sea.\n' }] }
  // The text has nine characters, so the insert lands at its very end.
  const write = (insert: object) => () =>
    type.apply(text, { ops: [{ retain: 9 }, { insert: { ...insert } }] })
  const media = { type: 'image', meta_filename: 'a.jpeg.meta.txt' }
  expect(write({ divider: true })).not.toThrow()
  expect(write({ divider: [{}] })).toThrow()
  expect(write({ media })).not.toThrow()
  expect(write({ media: { ...media, src: [{}] } })).toThrow()
  // Unknown keys beside `insert` are dropped without an error when a text is created, whereas
  // `apply` throws at the nested lists above.
  expect(type.create({ ops: [{ insert: 'The sea.\n', others: [{}] } as object] }).ops).toEqual(text.ops)
})

describe('changes that cross on their way', () => {
  const text = { ops: [{ insert: 'The sea.\n' }] }
  const change = (by: string | undefined, ...ops: object[]): Change => ({ ops, by })
  const word = (by: string | undefined, place: number, insert: string) =>
    change(by, { retain: place }, { insert })

  // Places count from the start of "The sea.": 4 is just before "sea", and 6 lies inside the three
  // letters that the other change deletes.
  it.each([
    ['at one place', word('ana', 4, 'deep '), word('ben', 4, 'old ')],
    ['at one place, from elsewhere', word(undefined, 4, 'deep '), word(undefined, 4, 'old ')],
    ['in what the other removes', word('ben', 6, 'x'), change('ana', { retain: 4 }, { delete: 3 })],
    ['in look', change('ana', { retain: 3, attributes: { bold: true } }), word('ben', 2, 'x')],
  ])('end in the same text: %s', (_case, one, other) => {
    // Each side applies its own change first and then the other's, transformed. The sides must be
    // opposite, or two nameless inserts at one place would have nothing to order them by.
    const here = type.apply(type.apply(text, one), type.transform(other, one, 'left'))
    const there = type.apply(type.apply(text, other), type.transform(one, other, 'right'))
    expect(here.ops).toEqual(there.ops)
  })

  it('leave each word whole where somebody begins the next one behind it', () => {
    const start = { ops: [{ insert: 'The se\n' }] }
    // Both orders of names are tried, so that the outcome can't hang on whose name sorts first.
    for (const [writer, other] of ['ab', 'ba']) {
      const end = word(writer, 6, 'a.')
      // words in two places travel together
      const next = change(other, { insert: 'Look! ' }, { retain: 6 }, { insert: ' It is deep.' })
      // Behind "Look! " the place 6 becomes 12, where " It is deep." begins as well; "a." has to
      // come before it to finish "sea.".
      expect(type.apply(type.apply(start, next), type.transform(end, next, 'right'))).toEqual(
        new Delta().insert('Look! The sea. It is deep.\n'),
      )
    }
  })
})
