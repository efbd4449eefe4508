/*
 * Sessions are known by recomputing their signature, so 21,000 later ones push none out, and a
 * changed prefix, signature or length fails.
 */
import { expect, test } from 'vitest'
import { createSession, isSession } from './sessions.ts'

test('nobody has the browsers of others forgotten while they are away, or makes one up', () => {
  const tablet = createSession()
  for (let n = 0; n < 21_000; n++) createSession()
  expect(isSession(tablet)).toBe(true)
  const others = ['', '_users/', '_users/0123456789abcdef', `${tablet}0`, tablet.replace('_users', '_admin')]
  expect(others.filter(isSession)).toEqual([])
})
