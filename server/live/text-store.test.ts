/*
 * Runs a text store over a log in a temporary folder, both made anew before each test, so no text
 * carries over from one to the next. Texts get in through one helper, are put to rest with an
 * empty set of edited ones, and are read back. Spies on the log's reads and on the type's `apply`
 * show how much work the reading took.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { TextLog } from './text-log.ts'
import { piecesOf, TextStore, type } from './text-store.ts'

let folder: string
let log: TextLog
let texts: TextStore

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'texts-'))
  log = new TextLog(folder)
  texts = new TextStore(log)
})
afterEach(() => rm(folder, { recursive: true }))

/**
 * Builds on the store's current version, so calls can follow each other. The new snapshot is taken
 * from `text`, not worked out from `change`: an `op` given there must really lead to that text.
 */
function commit(id: string, text: string | object[], change = {}) {
  const { v } = texts.get(id).snapshot
  const data = { ops: typeof text === 'string' ? [{ insert: text }] : text }
  texts.commit('', id, { v, ...change }, { id, v: v + 1, type: 'rich-text', data, m: null }, {}, () => {})
}

it('leaves long texts to the log when many are open, with all their words', () => {
  const ids = Array.from({ length: 50 }, (_, n) => `text-${n}`)
  for (const id of ids) commit(id, `${id} ${'x'.repeat(4_000_000)}`)
  const read = vi.spyOn(log, 'read')
  const begins = ids.map((id) => {
    const [piece] = piecesOf(texts.get(id).snapshot.data)
    return String(piece?.insert).split(' ')[0]
  })
  expect(begins).toEqual(ids)
  // Without reads, the 200 million letters would all have come from memory.
  expect(read.mock.calls.length).toBeGreaterThan(10)
})

it('goes on with a text of which nobody knows what is stored', () => {
  commit('a', 'The sea.')
  const { v } = texts.get('a').snapshot
  texts.rest(new Set())
  expect(texts.get('a').snapshot.v).toBe(v)
})

it('makes the changes of a text that rests once more for the first who opens it, and for nobody else', () => {
  const text = 'x'.repeat(10_000)
  commit('a', text)
  texts.noteStored('a', 'as it is stored')
  // 10,000 retains of one letter each cover the text and leave it as it is.
  const ops = Array.from({ length: 10_000 }, () => ({ retain: 1 }))
  for (let n = 0; n < 30; n++) commit('a', text, { op: { ops } })
  const { v } = texts.get('a').snapshot
  const repeated = vi.spyOn(type, 'apply')
  const applied = Array.from({ length: 3 }, () => {
    texts.rest(new Set())
    texts.open('a', 'as it is stored')
    expect(texts.get('a').snapshot).toMatchObject({ v, data: { ops: [{ insert: text }] } })
    return repeated.mock.calls.length
  })
  // The spy keeps counting across rounds: 30 in the first, none added later.
  expect(applied).toEqual([30, 30, 30])
})

it('makes few changes once more of a text of many small pieces, each of which takes its time', () => {
  const text = Array.from({ length: 10_000 }, () => ({ insert: { divider: true } }))
  const op = { ops: [{ retain: text.length, attributes: { bold: null } }] }
  for (let n = 0; n < 60; n++) commit('a', text, { op })
  const { v } = texts.get('a').snapshot
  texts.rest(new Set())
  // `spyOn` may return the spy of an earlier test, with its calls.
  const repeated = vi.spyOn(type, 'apply').mockClear()
  expect(texts.get('a').snapshot).toMatchObject({ v, data: { ops: text } })
  expect(repeated.mock.calls.length).toBeLessThan(10)
})

it('keeps changes of many small pieces in little memory', () => {
  setFlagsFromString('--expose-gc')
  // `gc` is a global only in contexts made after the flag is set.
  const collect = runInNewContext('gc') as () => void
  const taken = () => (collect(), process.memoryUsage().heapUsed)
  const before = taken()
  for (let n = 0; n < 8; n++)
    commit('a', 'The sea.', { op: { ops: Array.from({ length: 200_000 }, () => ({})) } })
  // For 1.6 million pieces, that is 12.5 bytes each.
  expect(taken() - before).toBeLessThan(20_000_000)
})
