/*
 * At 1000 bytes a millisecond, Ana's 6,000,000 take 6000 ms, of which 5000 are free: she waits
 * about a second. Ben's 3000 ms are all free, so only the least wait of 10 ms remains.
 */
import { expect, it } from 'vitest'
import { workFor } from '../store/disk/queues.ts'
import { noteTold, untilTold } from './telling.ts'

const waitOf = async (person: string) => {
  const began = performance.now()
  await untilTold(person)
  return performance.now() - began
}

it('lets only those wait whose changes fill the lines of all who hear of them', async () => {
  workFor(['home', 'authors/ana'], () => noteTold(6_000_000))
  workFor(['home', 'authors/ben'], () => noteTold(3_000_000))
  const [ana, ben] = await Promise.all(['authors/ana', 'authors/ben'].map(waitOf))
  expect(ana).toBeGreaterThan(600)
  expect(ben).toBeLessThan(500)
})
