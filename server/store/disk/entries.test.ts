import { writeFileSync } from 'node:fs'
import { mkdir, mkdtemp, opendir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { entriesOf } from './entries.ts'
import { placeForLong, withLongTexts } from './long-texts.ts'
import { workFor } from './queues.ts'

vi.mock('node:fs/promises', async (load) => {
  const disk = await load<typeof import('node:fs/promises')>()
  return { ...disk, opendir: vi.fn(disk.opendir) }
})

test('a list is whole where the disk tells only names, though something goes while it is read', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'tresk-entries-'))
  writeFileSync(path.join(folder, 'photo.jpg'), '')
  await mkdir(path.join(folder, 'projects'))
  vi.mocked(opendir).mockRejectedValueOnce(Object.assign(new Error('gone'), { code: 'ENOENT' }))
  const kinds = (await entriesOf(folder)).map((entry) => [entry.name, entry.isDirectory()])
  expect(Object.fromEntries(kinds)).toEqual({ 'photo.jpg': false, projects: true })
  await rm(folder, { recursive: true })
  await expect(entriesOf(folder)).rejects.toMatchObject({ code: 'ENOENT' })
})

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
