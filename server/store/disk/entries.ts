import type { Dirent } from 'node:fs'
import { lstat, opendir, readdir } from 'node:fs/promises'
import path from 'node:path'
import { codeOf, unless } from '#common/errors.ts'
import { placeForLong } from './long-texts.ts'
import { limited } from './queues.ts'
import { sideBySide } from './slices.ts'

/** A class's projects have fewer, and wait for nobody. */
const few = 1000
/** A year's photos of a school, each with its record, are fewer: they wait for nobody's hundred thousand messages. */
const many = 10_000
const listing = limited(2)

export type Entry = Pick<Dirent, 'name' | 'isDirectory' | 'isFile'>

/** What is in a folder, in no order. */
export const entriesOf = (folder: string): Promise<Entry[]> =>
  readAll(folder).catch(async (error) => {
    if (codeOf(error) !== 'ENOENT') throw error
    // Some disks tell only names. There, all fails when a single entry has gone since, as one does with each save.
    const names = await listing(() => readdir(folder))
    const found = await sideBySide(names, async (name) => {
      const stats = await lstat(path.join(folder, name)).catch(unless('ENOENT'))
      return stats ? [Object.assign(stats, { name })] : []
    })
    return found.flat()
  })

/**
 * Somebody may have put a hundred thousand messages there, and ask for them a thousand times: whoever waits for a place among
 * the long answers keeps none of them in memory.
 */
async function readAll(folder: string): Promise<Dirent[]> {
  const entries = (await readUpTo(few, folder)) ?? (await listing(() => readUpTo(many, folder)))
  if (entries) return entries
  await placeForLong(Infinity)
  return listing(() => readdir(folder, { withFileTypes: true }))
}

/** All at once: on some disks, what is saved meanwhile would be missing. */
async function readUpTo(most: number, folder: string): Promise<Dirent[] | undefined> {
  const entries: Dirent[] = []
  const directory = await opendir(folder, { bufferSize: most })
  try {
    // the first brings all others along: to wait for each would keep everybody waiting for ten times as long
    for (let entry = await directory.read(); entry; entry = directory.readSync())
      if (entries.push(entry) === most) return undefined
  } finally {
    directory.closeSync()
  }
  return entries
}
