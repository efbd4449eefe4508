/*
 * Checks that the record cache hands out copies, stays within its limits and shares readings under
 * way without keeping outdated ones. Promises and counters stand in for the disk, so each test
 * decides when a reading ends or fails.
 */
import { beforeEach, expect, test } from 'vitest'
import { runtime, type Settings } from '../../runtime.ts'
import { cache } from './memory.ts'

beforeEach(() => {
  // `init` reads the limits from the settings, so they come first; it also starts with an empty
  // cache.
  runtime.settings = { lruCacheMax: 2, lruCacheMaxSize: 1000 } as Settings
  cache.init()
})

const key = 'spaces/a'

test('nobody changes what is kept by changing what they stored or got', async () => {
  const stored = { title: 'A', list: [1] }
  cache.set({ key, value: stored })
  stored.list.push(2)
  cache.get<typeof stored>({ key })!.list.push(3)
  const read = await cache.read<typeof stored>({ key, fromDisk: async () => ({ title: 'B', list: [] }) })
  read.list.push(4)
  expect(cache.get({ key })).toEqual({ title: 'A', list: [1] })
})

test('the records used last stay, within both limits', () => {
  for (const name of ['a', 'b', 'c']) cache.set({ key: name, value: { name } })
  expect(['a', 'b', 'c'].map((name) => cache.get({ key: name }))).toEqual([
    undefined,
    { name: 'b' },
    { name: 'c' },
  ])
  // As JSON this takes 991 characters. With the 12 of `c` that makes 1003, so `c` goes too, though
  // two records would be allowed.
  cache.set({ key: 'large', value: { text: 'x'.repeat(980) } })
  expect(cache.get({ key: 'c' })).toBeUndefined()
})

test('a reading that began before a change is not kept after it, nor given to those who come later', async () => {
  const old = Promise.withResolvers<{ title: string }>()
  // `read` lists its reading before it first waits, so the `delete` below finds it and takes it
  // off.
  const early = cache.read({ key, fromDisk: () => old.promise })
  cache.delete({ key })
  const late = cache.read({ key, fromDisk: async () => ({ title: 'new' }) })
  old.resolve({ title: 'old' })
  expect(await early).toEqual({ title: 'old' })
  expect(await late).toEqual({ title: 'new' })
  expect(cache.get({ key })).toEqual({ title: 'new' })
})

test('those who ask at the same time share one reading, also a failing one', async () => {
  let readings = 0
  const fromDisk = async () => {
    readings++
    throw new Error('gone')
  }
  const asked = await Promise.allSettled([1, 2, 3].map(() => cache.read({ key, fromDisk })))
  expect(asked.map(({ status }) => status)).toEqual(['rejected', 'rejected', 'rejected'])
  expect(readings).toBe(1)
  // A failed reading is taken off the list, so the next one asks the disk again.
  expect(await cache.read({ key, fromDisk: async () => ({ back: true }) })).toEqual({ back: true })
})
