/*
 * Calls one updater three times on the same folders, because what it has copied is remembered in
 * the closure that `currentCopy` returns. A photo with its mark beside it stays out of the copy
 * until that mark is renamed to its record. The second call breaks off at the record, and the
 * third completes the copy.
 */
import { mkdir, readdir, rename, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, test } from 'vitest'
import { runtime } from '../../runtime.ts'
import { useTestContent } from '../testing/setup.ts'
import { linkOrCopy } from './aside.ts'
import { currentCopy } from './current-copy.ts'
import { markOf } from './removed.ts'

useTestContent()

test('a copy made in steps lacks no photo that was arriving, and goes on where a step failed', async () => {
  const [source, copy] = ['source', 'copy'].map((name) => path.join(runtime.pathToUserContent, name)) as [
    string,
    string,
  ]
  const photo = path.join(source, 'a.jpg')
  await mkdir(source)
  for (const full_path of [photo, markOf(photo), path.join(source, 'b.jpg')]) await writeFile(full_path, 'x')
  const update = currentCopy(copy)
  await update(source, linkOrCopy)
  expect(await readdir(copy)).toEqual(['b.jpg'])

  await rename(markOf(photo), `${photo}.meta.txt`)
  await rm(path.join(source, 'b.jpg'))
  const copyPhotos = async (from: string, to: string) => {
    if (from.endsWith('.txt')) throw new Error('changed meanwhile')
    await linkOrCopy(from, to)
  }
  // The throw skips the removal of what has gone from the source, so `b.jpg` stays in the copy
  // until the next call.
  await expect(update(source, copyPhotos)).rejects.toThrow('changed meanwhile')
  await update(source, linkOrCopy)
  expect((await readdir(copy)).sort()).toEqual(['a.jpg', 'a.jpg.meta.txt'])
})
