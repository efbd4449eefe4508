/*
 * Runs jobs that note when they begin, to show in which order waiting lines are served.
 */
import { setImmediate as nextRound } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { limited } from './limited.ts'

test('a long line holds up no other, and every job gets its place', async () => {
  const run = limited(2)
  const begun: string[] = []
  let running = 0
  const job = (name: string) =>
    run(
      async () => {
        begun.push(name)
        expect(++running).toBeLessThanOrEqual(2)
        await nextRound()
        running--
      },
      { line: name[0] },
    )
  await Promise.all(['a1', 'a2', 'a3', 'a4', 'a5', 'b1', 'b2'].map(job))
  // `a1` and `a2` start at once; then line a gives `a3` and goes behind b, so the two alternate
  // until b is empty.
  expect(begun).toEqual(['a1', 'a2', 'a3', 'b1', 'a4', 'b2', 'a5'])
  await Promise.all(['c1', 'c2', 'c3'].map(job))
  expect(begun.slice(7)).toEqual(['c1', 'c2', 'c3'])
})
