import { mkdir } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { getPathToUserContent } from '../paths.ts'
import { useTestContent } from '../testing/setup.ts'
import { getFolderSize } from './folder-size.ts'

useTestContent()

test('whoever asks for the sizes of many folders leaves time to others', async () => {
  const names = Array.from({ length: 20 }, (_, n) => `folder-${n}`)
  for (const name of names) await mkdir(getPathToUserContent(name))
  const before = performance.eventLoopUtilization()
  const sizes = await Promise.all(names.map((name) => getFolderSize(name)))
  expect(performance.eventLoopUtilization(before).utilization).toBeLessThan(0.6)
  expect(Math.min(...sizes)).toBeGreaterThan(0)
})
