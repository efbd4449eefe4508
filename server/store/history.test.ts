/*
 * Holds the place for long texts with one task and checks that forgetting the authors of a
 * two-megabyte history waits until it is free, then keeps the entry without its author.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { placeForLong, withLongTexts } from './disk/long-texts.ts'
import { forgetAuthors } from './history.ts'
import { getPathToUserContent } from './paths.ts'
import { useTestContent } from './testing/setup.ts'

useTestContent()

test('long histories of archives are read one after the other, since each may take hundreds of megabytes', async () => {
  const full_path = getPathToUserContent('meta_archive.jsonl')
  const line = { ts: 'a', event: 'created', fields: { title: 'x'.repeat(2_000_000) } }
  await writeFile(full_path, JSON.stringify({ ...line, author: 'authors/eve' }))
  const { promise: read, resolve: leave } = Promise.withResolvers<void>()
  const another = withLongTexts(async () => {
    await placeForLong(3_000_000)
    await read
  })
  let is_over = false
  const forgetting = forgetAuthors(full_path).then(() => (is_over = true))
  // An unhindered rewrite would be over by now; without this pause the next check would pass even
  // if nothing had waited.
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(is_over).toBe(false)
  leave()
  await Promise.all([another, forgetting])
  expect(JSON.parse(await readFile(full_path, 'utf8'))).toEqual({ ...line, author: '' })
})
