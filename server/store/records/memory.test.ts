import { beforeEach, expect, test } from 'vitest'
import { runtime, type Settings } from '../../runtime.ts'
import { cache } from './memory.ts'

beforeEach(() => {
  runtime.settings = { lruCacheMax: 2, lruCacheMaxSize: 1000 } as Settings
  cache.init()
})

const key = 'spaces/a'

const keep = (key: string, value: object) => cache.read({ key, fromDisk: async () => value })

test('nobody changes what is kept by changing what they got', async () => {
  const first = await keep(key, { title: 'A', list: [1] })
  ;(first as { list: number[] }).list.push(2)
  const next = await keep(key, { title: 'B', list: [] })
  expect(next).toEqual({ title: 'A', list: [1] })
  ;(next as { list: number[] }).list.push(3)
  expect(cache.kept(key)).toEqual({ title: 'A', list: [1] })
})

test('the records used last stay, within both limits', async () => {
  for (const name of ['a', 'b', 'c']) await keep(name, { name })
  expect(['a', 'b', 'c'].map(cache.kept)).toEqual([undefined, { name: 'b' }, { name: 'c' }])
  await keep('large', { text: 'x'.repeat(980) })
  expect(cache.kept('c')).toBeUndefined()
})

test('a reading that began before a change is not kept after it, nor given to those who come later', async () => {
  const old = Promise.withResolvers<{ title: string }>()
  const early = cache.read({ key, fromDisk: () => old.promise })
  cache.delete({ key })
  const late = cache.read({ key, fromDisk: async () => ({ title: 'new' }) })
  old.resolve({ title: 'old' })
  expect(await early).toEqual({ title: 'old' })
  expect(await late).toEqual({ title: 'new' })
  expect(cache.kept(key)).toEqual({ title: 'new' })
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
  expect(await cache.read({ key, fromDisk: async () => ({ back: true }) })).toEqual({ back: true })
})
