/*
 * Checks both ways to measure a folder: with the system's `du`, a few at a time and with rests
 * between, and by a walk over its files.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { getPathToUserContent } from '../paths.ts'
import { useTestContent } from '../testing/setup.ts'
import { getFolderSize, getSizesIn } from './folder-size.ts'

useTestContent()

test('whoever asks for the sizes of many folders leaves time to others', async () => {
  const names = Array.from({ length: 20 }, (_, n) => `folder-${n}`)
  for (const name of names) await mkdir(getPathToUserContent(name))
  const before = performance.eventLoopUtilization()
  const sizes = await Promise.all(names.map((name) => getFolderSize(name)))
  expect(performance.eventLoopUtilization(before).utilization).toBeLessThan(0.6)
  // The folders are empty, and the walk would give 0 for them: only `du` counts the folder itself.
  expect(Math.min(...sizes)).toBeGreaterThan(0)
})

test('sizes are counted also where the system has no tool for it', async () => {
  await mkdir(getPathToUserContent('bin/project'), { recursive: true })
  for (const place of ['bin/a.jpg', 'bin/project/b.jpg'])
    await writeFile(getPathToUserContent(place), 'picture')
  vi.stubEnv('PATH', '')
  // Each file holds 7 bytes, and the walk adds up files alone, so `project` itself brings none.
  expect(await getSizesIn('bin')).toEqual({ size: 14, of: new Map([['project', 7]]) })
  vi.unstubAllEnvs()
})
