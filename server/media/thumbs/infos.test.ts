/*
 * Starts 300 digests of one file at once and, until they are done, measures how long this thread
 * computes between two rounds of the event loop. The longest stretch is how long anybody else
 * could be held up.
 */
import { writeFile } from 'node:fs/promises'
import { setImmediate as nextRound } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { getPathToUserContent } from '../../store/paths.ts'
import { useTestContent } from '../../store/testing/setup.ts'
import { md5FromFile } from './infos.ts'

useTestContent()

test('others have their turn while hundreds of photos are looked at for the first time', async () => {
  const full_media_path = getPathToUserContent('photo.jpg')
  await writeFile(full_media_path, Buffer.alloc(1_000_000))
  let is_over = false
  const all = Promise.all(Array.from({ length: 300 }, () => md5FromFile({ full_media_path }))).finally(
    () => (is_over = true),
  )
  // in milliseconds of work, however busy the machine is
  let longest = 0
  while (!is_over) {
    const before = process.threadCpuUsage()
    await nextRound()
    longest = Math.max(longest, process.threadCpuUsage(before).user / 1000)
  }
  // All of them read the same bytes, so 300 digests come down to one value.
  expect(new Set(await all).size).toBe(1)
  expect(longest).toBeLessThan(250)
})
