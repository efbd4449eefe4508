/*
 * Checks how a stored access list is read, what is written back, and who is named across several
 * lists. An empty stored list reads as noone, while a list emptied because its accounts are gone
 * stays a list.
 */
import { expect, it } from 'vitest'
import { participantsOf, readAccess, writeAccess } from './access-list.ts'

it.each([
  ['everyone', 'everyone', 'everyone'],
  ['noone', 'noone', []],
  [[], 'noone', []],
  [['authors/ann', 'authors/gone'], ['authors/ann'], ['authors/ann']],
  [['authors/gone'], [], []],
  ['parent_contributors', [], []],
  [undefined, [], []],
])('reads %j as %j and writes %j', (stored, access, written) => {
  // Only authors/gone counts as missing here.
  const read = readAccess(stored, (path) => path !== 'authors/gone')
  expect(read).toEqual(access)
  expect(writeAccess(read)).toEqual(written)
})

it('names everybody once, the person who looks first', () => {
  const lists = [['authors/ann', 'authors/bob'], ['authors/bob', 'authors/me'], 'everyone', undefined]
  expect(participantsOf(lists, 'authors/me')).toEqual(['authors/me', 'authors/ann', 'authors/bob'])
  // A visitor whom no list names isn't added.
  expect(participantsOf(lists, 'authors/visitor')).toEqual(['authors/ann', 'authors/bob', 'authors/me'])
})
