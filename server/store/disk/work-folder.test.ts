/*
 * Runs start, clean-up and exit of the work folder on real directories. Each test gets its own
 * temporary folder, set as XDG_CACHE_HOME so that init makes its shared folder inside it, and
 * onExit stops the timer before that folder is removed. Ages are faked through modification times,
 * and owners through the process number in a name.
 */
import { mkdir, mkdtemp, readdir, rm, utimes, writeFile } from 'node:fs/promises'
import { hostname, tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { runtime } from '../../runtime.ts'
import { cacheManager, machine } from './work-folder.ts'

let folder: string
let shared: string
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
  shared = path.join(folder, 'tresk_cache')
  vi.stubEnv('XDG_CACHE_HOME', folder)
})
afterEach(async () => {
  await cacheManager.onExit()
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})

async function leave(place: string, hours: number) {
  await mkdir(place, { recursive: true })
  await writeFile(path.join(place, 'half.mp4'), 'x')
  // Set last, as writing half.mp4 into the folder renews its modification time.
  const then = new Date(Date.now() - hours * 3_600_000)
  await utimes(place, then, then)
}

test('work of more than a day goes, of others only when their server is gone', async () => {
  const running = `${process.ppid}-${machine}-running`
  // Carries this very process number, which isInUse ignores, so it stays because its machine
  // differs and one hour is under the 24.
  const in_container = `${process.pid}-${hostname()}-1-running`
  await leave(path.join(shared, in_container), 1)
  await leave(path.join(shared, running), 25)
  await leave(path.join(shared, '99999999-crashed'), 25)
  await leave(path.join(shared, `99999999-${machine}-crashed`), 0)
  await leave(path.join(shared, `99999998-not-${machine}-crashed`), 23)
  await cacheManager.init()
  const own = path.basename(runtime.pathToCache)
  expect((await readdir(shared)).toSorted()).toEqual(
    [own, running, in_container, `99999998-not-${machine}-crashed`].toSorted(),
  )

  await leave(path.join(runtime.pathToCache, 'png_1-abc'), 25)
  await leave(path.join(runtime.pathToCache, 'png_2-abc'), 23)
  await cacheManager.cleanupCache()
  expect(await readdir(runtime.pathToCache)).toEqual(['png_2-abc'])

  await cacheManager.onExit()
  expect(await readdir(shared)).not.toContain(own)
  expect(await readdir(shared)).toContain(running)
})
