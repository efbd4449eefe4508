import { expect, test } from 'vitest'
import { createFolder } from '../store/folder.ts'
import { useTestContent } from '../store/testing/setup.ts'
import type { Caller } from './credentials.ts'
import { demandAddition } from './open-lists.ts'

useTestContent()

const add = (person: string, from: string, fields = {}) =>
  demandAddition('spaces/class/projects', fields, { header: 'read', from, person } satisfies Caller).then(
    () => 1,
    () => 0,
  )

test('nobody fills a space with projects until it no longer opens, and classmates still begin theirs', async () => {
  await createFolder({ path_to_type: 'spaces', data: { title: 'Class', requested_slug: 'class' } })
  const tries = Array.from({ length: 3000 }, () => add('authors/eve', 'school'))
  const made = (await Promise.all(tries)).filter(Boolean).length
  // a school's first morning fits
  expect(made).toBeGreaterThan(1000)
  expect(made).toBeLessThan(3000)
  expect(await add('authors/tom', 'school', { description: 'I like cows. '.repeat(1000) })).toBe(1)
  expect(await add('authors/eve', 'elsewhere')).toBe(1)
})
