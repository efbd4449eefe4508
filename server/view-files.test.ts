import { existsSync } from 'node:fs'
import { expect, it } from 'vitest'
import { views } from './view-files.ts'

it('names views that are there', () => {
  const missing = views.filter(([, source]) => !existsSync(new URL(`../client/${source}`, import.meta.url)))
  expect(missing).toEqual([])
})
