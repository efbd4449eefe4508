import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, it, vi } from 'vitest'
import { TextLog } from './text-log.ts'
import { piecesOf, TextStore } from './text-store.ts'

it('leaves long texts to the log when many are open, with all their words', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'texts-'))
  const log = new TextLog(folder)
  const texts = new TextStore(log)
  const ids = Array.from({ length: 50 }, (_, n) => `text-${n}`)
  for (const id of ids) {
    const { v } = texts.get(id).snapshot
    const data = { ops: [{ insert: `${id} ${'x'.repeat(4_000_000)}` }] }
    texts.commit('', id, { v }, { id, v: v + 1, type: 'rich-text', data, m: null }, {}, () => {})
  }
  const read = vi.spyOn(log, 'read')
  const begins = ids.map((id) => {
    const [piece] = piecesOf(texts.get(id).snapshot.data)
    return String(piece?.insert).split(' ')[0]
  })
  expect(begins).toEqual(ids)
  expect(read.mock.calls.length).toBeGreaterThan(10)
  await rm(folder, { recursive: true })
})
