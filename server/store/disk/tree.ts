import { mkdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { codeOf, unless } from '#common/errors.ts'
import { asideIn, copyInTurn } from './aside.ts'
import { entriesOf, type Entry } from './entries.ts'
import { discard, rename, rm } from './patience.ts'
import { limited } from './queues.ts'
import { lasting } from './removed.ts'
import { sideBySide } from './slices.ts'

/** Decides about an entry of a tree by its path in it, with slashes. */
export type Takes = (relative_path: string, is_directory: boolean) => Promise<boolean>

/** Copies one file to a place where nothing lies yet. */
export type CopyFile = (source: string, destination: string) => Promise<void>

interface How {
  takes?: Takes
  copy?: CopyFile
}

/**
 * For copies that people ask for, each of which holds thousands of names until its end: a whole class copies at once, but
 * nobody hundreds of times. Not to be called where others wait for the end.
 */
export const copyingTrees = limited(30, 2)

/**
 * Copies a directory with everything that `takes` accepts. What is removed meanwhile is left out, and so are links to folders,
 * which no list shows either.
 */
export async function copyTree(
  source: string,
  destination: string,
  how: How = {},
  place = '',
): Promise<void> {
  const { takes = async () => true, copy = copyInTurn } = how
  await mkdir(destination, { recursive: true })
  const entries = lasting(await entriesOf(source))
  const copyEntry = async (entry: Entry) => {
    const relative_path = place + entry.name
    if (!(await takes(relative_path, entry.isDirectory()))) return
    const from = path.join(source, entry.name)
    const to = path.join(destination, entry.name)
    try {
      if (entry.isDirectory()) await copyTree(from, to, how, `${relative_path}/`)
      else if ((await stat(from)).isFile()) await copy(from, to)
    } catch (error) {
      if (!['ENOENT', 'ELOOP'].includes(codeOf(error))) throw error
    }
  }
  // what lies in the bin may change with what the files beside it became
  for (const is_folder of [false, true])
    await sideBySide(
      entries.filter((entry) => entry.isDirectory() === is_folder),
      copyEntry,
    )
}

/** Renames a directory into place, over what may lie there. Without a source there is nothing to do. */
export async function moveTree(source: string, destination: string): Promise<void> {
  await mkdir(path.dirname(destination), { recursive: true })
  await rm(destination, { recursive: true, force: true })
  await rename(source, destination).catch(unless('ENOENT'))
}

/** Deletes a directory. It leaves its place at once, however long the deletion takes. */
export async function removeTree(full_path: string): Promise<void> {
  const aside = asideIn(path.dirname(full_path))
  await rename(full_path, aside)
  await discard(aside)
}
