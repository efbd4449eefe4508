/*
 * Tries the list steps on plain arrays, without saving anything. Each row of the table holds a
 * step that is already made and what it gives for the same pins; undefined stands for a step that
 * has nothing to change.
 */
import { expect, it } from 'vitest'
import { insertBefore, moveBefore, stepsBy, swapShown, without } from './order.ts'

const isShown = (name: string) => name !== 'hidden'
/**
 * The hidden name sits between a and b, so a swap of b with the shown name before it has to reach
 * over it: a and b trade places 0 and 2.
 */
const pins = ['a', 'hidden', 'b', 'c']

it.each([
  ['back, over one that a search hides', swapShown('b', -1, isShown), ['b', 'hidden', 'a', 'c']],
  ['on', swapShown('b', 1, isShown), ['a', 'hidden', 'c', 'b']],
  ['the first back', swapShown('a', -1, isShown), undefined],
  ['the last on', swapShown('c', 1, isShown), undefined],
  ['one that is gone', swapShown('gone', 1, isShown), undefined],
  ['before another', moveBefore('c', 'a'), ['c', 'a', 'hidden', 'b']],
  ['to the end', moveBefore('a', undefined), ['hidden', 'b', 'c', 'a']],
  ['before one that is gone', moveBefore('a', 'gone'), ['hidden', 'b', 'c', 'a']],
  ['where it stands', moveBefore('b', 'c'), undefined],
  ['in', insertBefore('d'), ['a', 'hidden', 'b', 'c', 'd']],
  ['in before another', insertBefore('d', 'b'), ['a', 'hidden', 'd', 'b', 'c']],
  ['in what is there', insertBefore('a'), undefined],
  ['out', without('b'), ['a', 'hidden', 'c']],
  ['out what is gone', without('gone'), undefined],
])('moves %s', (_what, step, expected) => {
  expect(step(pins)).toEqual(expected)
})

it('changes records where they stand now, and only the fields that are given', () => {
  const by_id = stepsBy((page: { id: string; title?: string; colour?: string }) => page.id)
  // The list as others left it: an entry more in front, and a colour on a. The title must join
  // that colour, and b goes from place 2 to 1.
  const theirs = [{ id: 'new' }, { id: 'a', colour: 'red' }, { id: 'b' }]
  const after = [by_id.changed('a', { title: 'Cover' }), by_id.moveBefore('b', 'a')].reduce(
    (pages, step) => [...step(pages)!],
    theirs,
  )
  expect(after).toEqual([{ id: 'new' }, { id: 'b' }, { id: 'a', colour: 'red', title: 'Cover' }])
  expect(by_id.changed('gone', { title: 'Cover' })(theirs)).toBeUndefined()
})
