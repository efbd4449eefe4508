/*
 * Floods the journal with huge entries, first of strangers, then of one author, and reads its file
 * to see whose small entries still got in.
 */
import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, test } from 'vitest'
import { runtime } from '../runtime.ts'
import { useTestContent } from '../store/testing/setup.ts'
import { journal } from './journal.ts'

useTestContent()

test('however much strangers send, the journal tells what people do who are logged in', async () => {
  journal.init()
  const ten_megabytes = 'a'.repeat(10_000_000)
  const flood = (author_path?: string) => {
    // Eleven entries make 110 MB; without an author_path they count as a stranger's.
    for (let n = 0; n < 11; n++) journal.log({ details: { author_path, [ten_megabytes]: 0 } })
  }
  flood()
  journal.log({ event: 'by a stranger' })
  journal.log({ event: 'by ana', details: { author_path: 'authors/ana' } })
  flood('authors/ben')
  journal.log({ event: 'too much', details: { author_path: 'authors/ben' } })

  const folder = path.join(runtime.pathToUserContent, 'journal')
  const [file] = await readdir(folder)
  const text = await readFile(path.join(folder, file!), 'utf8')
  // An author's own flood shuts out that author's next entry, while the one written after the
  // strangers' flood is there.
  expect(text.match(/by a stranger|by ana|too much/g)).toEqual(['by ana'])
})
