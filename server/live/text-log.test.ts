import { mkdtemp, readdir, rm, utimes } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { TextLog } from './text-log.ts'

test('a text is kept over two weeks of holidays, and goes once nobody waits for it', async () => {
  const parent = await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
  const folder = path.join(parent, 'texts')
  const log = new TextLog(folder)
  const left = async (days: number) => {
    const then = new Date(Date.now() - days * 24 * 3_600_000)
    for (const name of await readdir(folder)) await utimes(path.join(folder, name), then, then)
    log.tidy()
  }
  log.tidy()
  log.write('a', [{ v: 1 }], 'anew')
  log.write('a', [{ v: 2 }])
  expect(log.read('a')).toEqual([{ v: 1 }, { v: 2 }])
  await left(15)
  expect(log.has('a')).toBe(true)
  await left(17)
  await vi.waitFor(() => expect(log.has('a')).toBe(false))
  await rm(parent, { recursive: true })
})
