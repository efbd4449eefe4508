/*
 * Measures the heap around 400 departures to show that repeated paths are kept in memory once.
 */
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { useTestContent } from '../testing/setup.ts'
import { leavePlace } from './departures.ts'

useTestContent()

test('a folder that somebody removes and brings back all night takes little memory', async () => {
  setFlagsFromString('--expose-gc')
  // Only a context created after the flag was set has `gc`.
  const collect = runInNewContext('gc') as () => void
  const taken = () => (collect(), process.memoryUsage().heapUsed)
  // Decoding a buffer gives a new string each time; a shared one would hide kept duplicates.
  const nameAnew = (type: string) => Buffer.from(`spaces/s/${type}/${'x'.repeat(3000)}`).toString()
  const before = taken()
  for (let n = 0; n < 200; n++) {
    await leavePlace(nameAnew('projects'), nameAnew('projects/_bin'), async () => {})
    await leavePlace(nameAnew('projects/_bin'), nameAnew('projects'), async () => {})
  }
  // Keeping both 3 kB paths of each move would take about 2.4 MB.
  expect(taken() - before).toBeLessThan(1_000_000)
})
