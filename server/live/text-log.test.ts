import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Snapshot } from 'sharedb'
import { expect, test } from 'vitest'
import { TextLog } from './text-log.ts'

test('texts are noted again after the clean-up took their folder, as after a weekend', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
  const texts = path.join(folder, 'texts')
  const log = new TextLog(texts)
  const type = (v: number) => log.add({ id: 'a', v, data: 'x'.repeat(v) } as Snapshot, { v })
  log.read()
  type(1)
  await rm(texts, { recursive: true })
  for (const v of [2, 3, 4]) type(v)
  expect(new TextLog(texts).read()).toEqual([
    { snapshot: { id: 'a', v: 2, data: 'xx' }, operations: [{ v: 3 }, { v: 4 }] },
  ])
  await rm(folder, { recursive: true })
})
