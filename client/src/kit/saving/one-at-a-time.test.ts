import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { wait } from '@/core/values/wait.ts'
import { oneAtATime } from './one-at-a-time.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test.for([
  { answer: 'quick', milliseconds: 20 },
  { answer: 'slow', milliseconds: 3000 },
  { answer: 'failing', milliseconds: 20, fails: true },
])('whoever taps three times makes one thing, with a $answer answer', async ({ milliseconds, fails }) => {
  let made = 0
  const { run } = oneAtATime(async () => {
    made++
    await wait(milliseconds)
    if (fails) throw { code: 'unknown' }
  })
  for (let tap = 0; tap < 3; tap++) {
    run()
    await vi.advanceTimersByTimeAsync(120)
  }
  expect(made).toBe(1)
  await vi.advanceTimersByTimeAsync(milliseconds + 500)
  run()
  expect(made).toBe(2)
})
