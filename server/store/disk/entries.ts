import type { Dirent } from 'node:fs'
import { opendir, readdir } from 'node:fs/promises'
import { placeForLong } from './long-texts.ts'
import { limited } from './queues.ts'

/** A class's projects have fewer, and wait for nobody. */
const few = 1000
/** A year's photos of a school, each with its record, are fewer: they wait for nobody's hundred thousand messages. */
const many = 10_000
const listing = limited(2)

/**
 * What is in a folder, in no order. Somebody may have put a hundred thousand messages there, and ask for them a thousand times:
 * whoever waits for a place among the long answers keeps none of them in memory.
 */
export async function entriesOf(folder: string): Promise<Dirent[]> {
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
    await directory.close()
  }
  return entries
}
