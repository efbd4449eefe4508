import { expect, test } from 'vitest'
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
