/*
 * Checks the order in which jobs of the same key and of different keys run.
 */
import { expect, test } from 'vitest'
import { inTurn } from './in-turn.ts'

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))

test('jobs of one key wait for each other, also after a failure; other keys go on', async () => {
  const log: string[] = []
  const slow = inTurn('a', async () => {
    await pause(20)
    log.push('slow')
    throw new Error('no')
  })
  const next = inTurn('a', async () => log.push('next'))
  const other = inTurn('b', async () => log.push('other'))

  await expect(slow).rejects.toThrow('no')
  await Promise.all([next, other])
  // `other` waits for nobody; `next` follows `slow` although that one was rejected after 20 ms.
  expect(log).toEqual(['other', 'slow', 'next'])
})
