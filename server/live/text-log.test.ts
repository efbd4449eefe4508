/*
 * Runs `TextLog` on real temporary folders to check when texts are let go: by age, by the room
 * that all take together, and with their folder. Age is simulated by setting back the times of the
 * files, and since tidying goes on after the call returns, the tests poll for its outcome.
 */
import { mkdtemp, readdir, rm, utimes } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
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
  // At this point the folder doesn't exist yet, and tidying has to bear that.
  log.tidy()
  log.write('a', [{ v: 1 }], 'anew')
  log.write('a', [{ v: 2 }])
  expect(log.read('a')).toEqual([{ v: 1 }, { v: 2 }])
  await left(15)
  expect(log.has('a')).toBe(true)
  // The limit lies between 15 and 17 days, so a text untouched for two weeks is still there.
  await left(17)
  await vi.waitFor(() => expect(log.has('a')).toBe(false))
  await rm(parent, { recursive: true })
})

test('the oldest texts go before all together fill the disk', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
  const log = new TextLog(folder)
  // Shrinks the room to 10,000, while the twenty texts of some 2000 letters come to about 40,000.
  // Older ones must go along the way, but never the one just written.
  vi.spyOn(log as unknown as { room: () => number }, 'room').mockReturnValue(10_000)
  const names = Array.from({ length: 20 }, (_, n) => `text-${n}`)
  for (const name of names) {
    log.write(name, ['x'.repeat(2000)], 'anew')
    await vi.waitFor(async () => expect((await readdir(folder)).length).toBeLessThan(9))
    expect(log.lengthOf(name)).toBeGreaterThan(0)
  }
  await rm(folder, { recursive: true })
})

test('a folder comes and goes in no time, however many texts a school has written', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
  const log = new TextLog(folder)
  for (let n = 0; n < 10_000; n++) log.write(`spaces/s/projects/p/text-${n}`, [''])
  const before = process.threadCpuUsage()
  // None of these folders holds a text, so the calls measure the mere search. Going through all
  // 10,000 names each time would add up to a million steps.
  for (let n = 0; n < 100; n++) log.forgetWithin(`spaces/s/projects/new-${n}`)
  // Counts the processor time of this thread alone, in microseconds, so a busy disk or other
  // programs don't spoil the result.
  const { user, system } = process.threadCpuUsage(before)
  expect((user + system) / 1000).toBeLessThan(200)
  await rm(folder, { recursive: true })
})

test('old texts go also while folders leave', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
  const log = new TextLog(folder)
  const names = Array.from({ length: 100 }, (_, n) => `spaces/s/projects/p-${n}`)
  for (const name of ['old', ...names]) log.write(`${name}/text`, [''])
  // Sets the logs back to 1970, far beyond any age that is kept; the recursive listing also names
  // folders, which are skipped.
  for (const name of await readdir(folder, { recursive: true }))
    if (name.endsWith('.jsonl')) await utimes(path.join(folder, name), 0, 0)
  log.tidy()
  for (const name of names) {
    log.forgetWithin(name)
    // Gives the tidying a turn between any two removals, so that folders disappear while it is
    // under way; it must still get to the old text.
    await nextTurn()
  }
  await expect.poll(() => log.has('old/text')).toBe(false)
  await rm(folder, { recursive: true })
})
