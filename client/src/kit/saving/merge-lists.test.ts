import { expect, it } from 'vitest'
import { mergeLists } from './merge-lists.ts'

it.each([
  ['ab', 'abc', 'abd', 'abdc'],
  ['ab', 'b', 'abd', 'bd'],
  ['ab', 'abc', 'b', 'bc'],
  ['ab', 'abc', 'abc', 'abc'],
  ['', 'a', 'b', 'ba'],
])('from %j, mine %j and theirs %j make %j', (before, mine, theirs, merged) => {
  expect(mergeLists({ before: [...before], mine: [...mine], theirs: [...theirs] })).toEqual([...merged])
})
