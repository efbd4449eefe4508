/*
 * Checks by the clock that changes of one person wait until their news is told, while somebody
 * else in the same class goes ahead.
 */
import { expect, it } from 'vitest'
import { workFor } from '../store/disk/queues.ts'
import { countNews, inPace } from './in-pace.ts'

it('makes changes of whoever fills the line of a class one by one, as they are heard, and others at once', async () => {
  const began = performance.now()
  const made: number[] = []
  const change = async () => {
    made.push(performance.now() - began)
    countNews(1_500_000)
  }
  const busy = workFor(['school', 'authors/ana'], () => {
    // The 3,000,000 bytes beyond the free 5,000,000 take 1000 ms at 1/3000 ms each; every change
    // then adds 1,500,000, or 500 ms.
    countNews(8_000_000)
    return Promise.all([inPace(change), inPace(change), inPace(change)])
  })
  await workFor(['school', 'authors/ben'], () => inPace(async () => {}))
  expect(made).toEqual([])
  await busy
  const [first, second, third] = made as [number, number, number]
  expect(first).toBeGreaterThan(950)
  expect(second - first).toBeGreaterThan(450)
  expect(third - second).toBeGreaterThan(450)
})
