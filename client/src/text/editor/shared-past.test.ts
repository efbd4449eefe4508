/*
 * Asks a small past which text a text that began anew grew from, and merges from there. The merged
 * words tell whether the pick was right: a base newer than what the others had heard would take
 * words away.
 */
import { Delta } from 'quill'
import { describe, expect, it } from 'vitest'
import { mergeTexts } from './merge-texts.ts'
import { SharedPast } from './shared-past.ts'

const text = (words: string) => new Delta().insert(`${words}\n`)

/** Somebody who had these texts in common with others, one after the other, from version 10 on. */
function pastOf(...texts: string[]) {
  // The first change is empty, yet it gives the first text version 10; the next ones get 11, 12
  // and so on.
  const past = new SharedPast(text(texts[0]!))
  texts.forEach((words, place) => past.add(past.at().diff(text(words)), 10 + place))
  return past
}

describe('who comes back to a text that began anew', () => {
  const past = pastOf('The sea.', 'The sea is.', 'The sea is deep.')
  const mine = text('The sea is deep and wide.')

  it.each([
    ['by somebody who had heard the same', 12, 'Look! The sea is deep.', 'Look! The sea is deep and wide.'],
    ['by somebody who had heard less', 11, 'Look! The sea is.', 'Look! The sea is deep and wide.'],
    ['by somebody who had heard more', 15, 'Ben: The sea is deep.', 'Ben: The sea is deep and wide.'],
    ['and lost a word since', 12, 'The sea is.', 'The sea is and wide.'],
    ['from the text that was stored', undefined, 'Look! The sea is.', 'Look! The sea is deep and wide.'],
  ])('%s', (_how, after, words, expected) => {
    // 20 is above 12, the last version here, so this beginning was missed and its number picks the
    // base: 11 gives 'The sea is.'
    const theirs = Object.assign(text(words), { beginnings: [{ version: 20, after }] })
    const merged = mergeTexts({ before: past.commonWith(theirs), mine, theirs })
    expect(merged).toEqual(text(expected))
  })

  // 5 is not above 12, so nothing was missed, and the minimum of no numbers, Infinity, picks the
  // last text.
  it('has all of the one that went on', () => {
    const theirs = Object.assign(text('The sea.'), { beginnings: [{ version: 5 }] })
    expect(past.commonWith(theirs)).toEqual(text('The sea is deep.'))
  })
})
