import { setTimeout as wait } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { untilUnwanted } from './aside.ts'
import { turns } from './turns.ts'

test('a short job passes long ones, whoever wants them, and those are done in the end', async () => {
  const later = setTimeout
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(((work: () => void, ms: number) =>
    later(work, ms / 400)) as typeof setTimeout)
  const inTurn = turns(3)
  const long_may_end = Promise.withResolvers<string>()
  let running = 0
  let most = 0
  const make = async (work: Promise<string>) => {
    most = Math.max(most, ++running)
    const { signal } = untilUnwanted()
    const ended = new Promise<never>((_, reject) => signal?.addEventListener('abort', reject))
    return Promise.race([work, ended]).finally(() => running--)
  }
  const long = ['ada', 'ben', 'cleo', 'ada', 'ben', 'cleo'].map((line) =>
    inTurn(() => make(long_may_end.promise), { line }),
  )
  expect(await inTurn(() => make(wait(5, 'short')), { line: 'eve' })).toBe('short')
  await wait(100)
  expect(await inTurn(() => make(wait(5, 'short')), { line: 'eve' })).toBe('short')
  long_may_end.resolve('long')
  expect(new Set(await Promise.all(long))).toEqual(new Set(['long']))
  expect(most).toBe(3)
})
