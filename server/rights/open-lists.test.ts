import { expect, test } from 'vitest'
import type { ContentPath } from '#common/records.ts'
import { useTestContent } from '../store/testing/setup.ts'
import type { Caller } from './credentials.ts'
import { demandAddition } from './open-lists.ts'

useTestContent()

test.each([
  { list: 'fonts', most: 60 },
  { list: 'events', most: 60 },
  // a class begins its projects whatever somebody at its address has made
  { list: 'spaces', most: 100 },
  { list: 'spaces/class/projects', most: 100 },
])('of long records, one pupil adds no more than $most to $list', async ({ list, most }) => {
  const pupil: Caller = { header: 'read', from: 'school', person: 'authors/eve' }
  const long = { title: 'x', font_files: { bold: 'x'.repeat(19_000) } }
  const tries = Array.from({ length: 100 }, () => demandAddition(list, long, pupil))
  const added = (await Promise.allSettled(tries)).filter(({ status }) => status === 'fulfilled').length
  expect(added).toBeGreaterThan(most / 2)
  expect(added).toBeLessThanOrEqual(most)
})

test('nobody fills a space with projects until it no longer opens, and classmates still begin theirs', async () => {
  const begin = (person: ContentPath, list = 'spaces/class/projects') =>
    demandAddition(list, {}, { header: 'read', from: 'school', person })
  const tries = await Promise.allSettled(Array.from({ length: 3000 }, () => begin('authors/mallory')))
  const begun = tries.filter(({ status }) => status === 'fulfilled').length
  // as many as a teacher copies for a whole school
  expect(begun).toBeGreaterThanOrEqual(1000)
  expect(begun).toBeLessThan(1100)
  await begin('authors/tom')
  // a whole school may share one account
  await begin('authors/mallory', 'spaces/class/projects/sea/makes')
})
