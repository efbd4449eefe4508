import { createServer } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { findPort } from './find-port.ts'

test('the system chooses a port that browsers open, however many other programs hold', async () => {
  const others = Array.from({ length: 800 }, () => createServer().listen(0, '::1'))
  onTestFinished(() => others.forEach((other) => other.close()))
  for (let times = 0; times < 300; times++) expect(await findPort(0)).toBeGreaterThan(1024)
})
