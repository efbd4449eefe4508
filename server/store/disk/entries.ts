import type { Dirent } from 'node:fs'
import { opendir, readdir } from 'node:fs/promises'
import { placeForLong } from './long-texts.ts'

/** A project with two thousand photos has fewer, each with its record. */
const many = 5000

/**
 * What is in a folder, in no order. Somebody may have put a hundred thousand messages there, and ask for them a thousand times:
 * whoever waits for a place among the long answers keeps none of them in memory.
 */
export async function entriesOf(folder: string): Promise<Dirent[]> {
  const few = await readFew(folder)
  if (few) return few
  await placeForLong(Infinity)
  return readdir(folder, { withFileTypes: true })
}

async function readFew(folder: string): Promise<Dirent[] | undefined> {
  const entries: Dirent[] = []
  for await (const entry of await opendir(folder, { bufferSize: many }))
    if (entries.push(entry) === many) return undefined
  return entries
}
