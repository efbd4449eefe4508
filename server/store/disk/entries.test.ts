import { writeFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { entriesOf } from './entries.ts'
import { placeForLong, withLongTexts } from './long-texts.ts'
import { workFor } from './queues.ts'

test('of thousands of files, nothing is read while their list waits for others', async () => {
  const [few, many] = await Promise.all([1, 2].map(() => mkdtemp(path.join(tmpdir(), 'tresk-entries-'))))
  for (let n = 0; n < 10_000; n++) writeFileSync(path.join(many!, String(n)), '')
  const answerTo = <Result>(household: string, work: () => Promise<Result>) =>
    workFor([household], () => withLongTexts(work))
  const end = Promise.withResolvers<void>()
  const others = ['10.0.0.1', '10.0.0.2'].map((household) =>
    answerTo(household, () => placeForLong(Infinity).then(() => end.promise)),
  )
  const list = answerTo('10.0.0.3', () => entriesOf(many!))
  expect(await answerTo('10.0.0.3', () => entriesOf(few!))).toEqual([])
  // whoever waits for nobody has all of them by then
  for (let n = 0; n < 3; n++) expect(await entriesOf(many!)).toHaveLength(10_000)
  writeFileSync(path.join(many!, 'saved meanwhile'), '')
  end.resolve()
  expect((await list).map(({ name }) => name)).toContain('saved meanwhile')
  await Promise.all([...others, ...[few!, many!].map((folder) => rm(folder, { recursive: true }))])
})
