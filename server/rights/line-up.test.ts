import type { Request, Response } from 'express'
import { expect, test } from 'vitest'
import { lineUp } from './line-up.ts'

test('the pictures that a class opens while it works begin within a moment', async () => {
  // whatever else the server does makes each of its rounds long
  let is_working = true
  const work = () => {
    for (const end = performance.now() + 10; performance.now() < end;);
    if (is_working) setImmediate(work)
  }
  work()
  const request = { headers: {}, socket: { remoteAddress: '203.0.113.5' } } as Request
  const began = performance.now()
  await Promise.all(
    Array.from({ length: 500 }, () => new Promise<void>((next) => lineUp(request, {} as Response, next))),
  )
  is_working = false
  expect(performance.now() - began).toBeLessThan(1000)
})
