import { setImmediate as nextRound } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { limited } from './queues.ts'

/** Runs jobs, each named by its line and a number, and gives them in the order in which they began. */
async function order(run: ReturnType<typeof limited>, jobs: string[]) {
  const begun: string[] = []
  const running: string[] = []
  let most = 0
  await Promise.all(
    jobs.map((name) =>
      run(
        async () => {
          begun.push(name)
          running.push(name)
          most = Math.max(most, running.length)
          await nextRound()
          running.splice(running.indexOf(name), 1)
        },
        { line: name.slice(0, -1) },
      ),
    ),
  )
  return { begun: begun.join(' '), most }
}

test('a long line holds up no other, and every job gets its place', async () => {
  const run = limited(2)
  const first = await order(run, ['a1', 'a2', 'a3', 'a4', 'a5', 'b1', 'b2'])
  expect(first).toEqual({ begun: 'a1 a2 a3 b1 a4 b2 a5', most: 2 })
  expect(await order(run, ['c1', 'c2', 'c3'])).toEqual({ begun: 'c1 c2 c3', most: 2 })
})

test('a line that may not take all places leaves one for the next', async () => {
  const run = limited(2, 1)
  expect(await order(run, ['a1', 'a2', 'a3', 'b1'])).toEqual({ begun: 'a1 b1 a2 a3', most: 2 })
  expect(await order(run, ['a1', 'b1', 'b2', 'c1'])).toEqual({ begun: 'a1 b1 c1 b2', most: 2 })
})
