import { expect, it } from 'vitest'
import { append, moveBefore, swapShown, without } from './order.ts'

const isShown = (name: string) => name !== 'hidden'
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
  ['in', append('d'), ['a', 'hidden', 'b', 'c', 'd']],
  ['in what is there', append('a'), undefined],
  ['out', without('b'), ['a', 'hidden', 'c']],
  ['out what is gone', without('gone'), undefined],
])('moves %s', (_what, step, expected) => {
  expect(step(pins)).toEqual(expected)
})
