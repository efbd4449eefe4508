import { expect, test } from 'vitest'
import { getOrCreate } from './sessions.ts'

test('nobody has the browsers of others forgotten while they are away', () => {
  const tablet = getOrCreate(undefined, 'class')
  for (let n = 0; n < 21_000; n++) getOrCreate(undefined, 'class')
  expect(getOrCreate(tablet, 'class')).toBe(tablet)
})
