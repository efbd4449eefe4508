/*
 * Checks how writing behaves when flushing fails or takes long, by replacing the flush of Node.js.
 * Errors that only say that a drive knows no flush must be swallowed, others must reach the
 * caller, and copies that wait for the disk must not take up all threads.
 */
import fs from 'node:fs'
import { open, readFile } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import { codeOf } from '#common/errors.ts'
import { getPathToUserContent } from '../paths.ts'
import { useTestContent } from '../testing/setup.ts'
import { copyFlushed, copyInTurn, flushedStream, writeWhole } from './aside.ts'

useTestContent()

let handles: { sync(): Promise<void> }
beforeEach(async () => {
  const file = await open(getPathToUserContent('meta.txt'))
  // `node:fs/promises` exports no class for its file handles, so the prototype is taken from an
  // opened one; a spy on it reaches every handle opened later.
  handles = Object.getPrototypeOf(file)
  await file.close()
})

test.for([
  ['EINVAL', undefined],
  ['EBADF', undefined],
  ['EIO', 'EIO'],
  ['ENOSPC', 'ENOSPC'],
])('where a flush ends with %s, writing ends with %s', async ([code, expected]) => {
  const refusal = Object.assign(new Error('flush'), { code })
  // Two ways lead to the disk: `writeWhole` and `copyFlushed` call `sync` on a handle, while the
  // stream calls `fs.fsync`.
  vi.spyOn(handles, 'sync').mockRejectedValue(refusal)
  vi.spyOn(fs, 'fsync').mockImplementation((_file, done) => done(refusal))
  const [text, copy] = ['text.md', 'copy.md'].map((name) => getPathToUserContent(name)) as [string, string]
  const received = pipeline(['film'], flushedStream(getPathToUserContent('film.mp4')))
  expect(await received.then(() => undefined, codeOf)).toBe(expected)
  const outcome = await writeWhole(text, 'words')
    .then(() => copyFlushed(text, copy))
    .then(() => undefined, codeOf)
  expect(outcome).toBe(expected)
  if (!expected) expect(await readFile(copy, 'utf8')).toBe('words')
})

test('whoever copies twenty films leaves threads to those who read and save', async () => {
  const flushed = Promise.withResolvers<void>()
  // No flush ends until the promise is resolved, so each copy that gets this far keeps its turn.
  // With the default of 4 threads, `copying` is limited to 2.
  const flush = vi.spyOn(handles, 'sync').mockReturnValue(flushed.promise)
  const source = getPathToUserContent('meta.txt')
  const copies = Array.from({ length: 20 }, (_, n) => copyInTurn(source, `${source}-${n}`))
  await vi.waitUntil(() => flush.mock.calls.length > 0)
  // Time for further copies to reach their flush, if the limit let them.
  await pause(200)
  expect(flush.mock.calls.length).toBeLessThan(Number(process.env.UV_THREADPOOL_SIZE) || 4)
  flushed.resolve()
  await Promise.all(copies)
})
