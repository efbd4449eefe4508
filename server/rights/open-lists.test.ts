/*
 * Checks how much one person or address may add to the lists of an instance. The functions under
 * test give leave and create nothing, so what is counted are promises that were fulfilled, and the
 * one long list is made by hand.
 */
import { mkdirSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import type { ContentPath } from '#common/records.ts'
import { getPathToUserContent } from '../store/paths.ts'
import { useTestContent } from '../store/testing/setup.ts'
import type { Caller } from './credentials.ts'
import { admitsNew, demandAddition } from './open-lists.ts'

useTestContent()

test.each([
  { list: 'fonts', most: 60 },
  { list: 'events', most: 60 },
  // a class begins its projects whatever somebody at its address has made
  { list: 'spaces', most: 100 },
  { list: 'spaces/class/projects', most: 100 },
])('of long records, one pupil adds no more than $most to $list', async ({ list, most }) => {
  const pupil: Caller = { header: 'read', from: 'school', person: 'authors/eve' }
  // Each record counts 19,514 bytes: 19,011 for the font files, 3 for the title and 500 besides.
  // So 51 fit into 1,000,000, while those of spaces aren't counted and all 100 pass.
  const long = { title: 'x', font_files: { bold: 'x'.repeat(19_000) } }
  const tries = Array.from({ length: 100 }, () => demandAddition(list, long, pupil))
  const added = (await Promise.allSettled(tries)).filter(({ status }) => status === 'fulfilled').length
  expect(added).toBeGreaterThan(most / 2)
  expect(added).toBeLessThanOrEqual(most)
})

test('nobody has what they took forgotten by naming thousands of lists that can not be', async () => {
  const add = (list: string) =>
    demandAddition(
      list,
      { title: 'x'.repeat(990_000) },
      { header: 'read', from: 'home', person: 'authors/eve' },
    )
  // Takes 990,502 of the 1,000,000 bytes, so a second one fits only if the first was forgotten.
  await add('chats')
  await Promise.allSettled(Array.from({ length: 10_000 }, (_, n) => add(`authors/eve/list${n}`)))
  await expect(add('chats')).rejects.toThrow('Too much new')
})

test('nobody fills a space with projects until it no longer opens, and classmates still begin theirs', async () => {
  const list = getPathToUserContent('spaces/class/projects')
  await mkdir(list, { recursive: true })
  await writeFile(getPathToUserContent('spaces/class/meta.txt'), '"$contributors" = "everyone"\n')
  const begin = (person: ContentPath) =>
    admitsNew({ header: 'read', from: 'school', person })('spaces/class/projects')
  const begun = async (tries: number) => {
    const all = await Promise.allSettled(Array.from({ length: tries }, () => begin('authors/mallory')))
    return all.filter(({ status }) => status === 'fulfilled').length
  }
  // a whole school may share one account
  expect(await begun(1500)).toBe(1500)
  // The list now has the 500 entries from which beginnings are counted. The 1500 before took
  // nothing, so all 1000 are left.
  for (let n = 0; n < 500; n++) mkdirSync(`${list}/${n}`)
  // as many as a teacher copies for a whole school
  expect(await begun(1500)).toBe(1000)
  // Beginnings are counted by person, so Tom has his own at the same address.
  await begin('authors/tom')
})
