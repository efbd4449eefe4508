/*
 * Checks in which order jobs begin when they share few places. `order` starts all jobs in one go,
 * each in the line that its name gives, and records how they began and how many ran at once. The
 * last test uses `takeTurns`, where a key has a single place.
 */
import { setImmediate as nextRound } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { limited, takeTurns, workFor } from './queues.ts'

/** Runs jobs, each named by its household, somebody in it and a number, and gives them in the order in which they began. */
async function order(run: ReturnType<typeof limited>, jobs: string[]) {
  const begun: string[] = []
  const running: string[] = []
  let most = 0
  await Promise.all(
    jobs.map((name) =>
      workFor([name[0]!, name.slice(0, -1)], () =>
        run(async () => {
          begun.push(name)
          running.push(name)
          most = Math.max(most, running.length)
          // Without this pause no two jobs would overlap, and `most` would stay at 1.
          await nextRound()
          running.splice(running.indexOf(name), 1)
        }),
      ),
    ),
  )
  return { begun: begun.join(' '), most }
}

test('a long line holds up no other, least of all with its second job, and every job gets its place', async () => {
  const run = limited(2, 2)
  const first = await order(run, ['a1', 'a2', 'a3', 'a4', 'a5', 'b1', 'b2'])
  // a1 and a2 fill both places. When a1 ends, b1 passes a3, since its line has nothing running.
  expect(first).toEqual({ begun: 'a1 a2 b1 a3 b2 a4 a5', most: 2 })
  expect(await order(run, ['c1', 'c2', 'c3'])).toEqual({ begun: 'c1 c2 c3', most: 2 })
})

test('nobody takes the last place from others, or the only one twice in a row', async () => {
  const run = limited(2)
  expect(await order(run, ['a1', 'a2', 'a3', 'b1'])).toEqual({ begun: 'a1 b1 a2 a3', most: 2 })
  expect(await order(run, ['a1', 'b1', 'b2', 'c1'])).toEqual({ begun: 'a1 b1 c1 b2', most: 2 })
  expect((await order(limited(1), ['a1', 'a2', 'a3', 'b1', 'c1'])).begun).toBe('a1 b1 a2 c1 a3')
})

test('somebody with many accounts has no more turns than others', async () => {
  const mine = Array.from({ length: 20 }, (_, account) => `m${account}x1`)
  const { begun } = await order(limited(1), [...mine, 'a1', 'b1', 'b2'])
  // m0x1 begins without queueing, so household m still heads the queue with m1x1. After that it
  // goes to the end each time.
  expect(begun.split(' ').slice(0, 7)).toEqual(['m0x1', 'm1x1', 'a1', 'b1', 'm2x1', 'b2', 'm3x1'])
})

test('who changes one thing a thousand times lets others change it in between', async () => {
  const begun: string[] = []
  const change = (name: string) =>
    workFor([name], () => takeTurns('a topic', async () => void begun.push(name)))
  const all = Array.from({ length: 1000 }, () => change('mia'))
  await change('ben')
  expect(begun.length).toBeLessThan(10)
  await Promise.all(all)
})
