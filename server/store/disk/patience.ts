import { lstatSync, type Dirent } from 'node:fs'
// eslint-disable-next-line no-restricted-imports -- here they learn to wait
import * as fs from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { codeOf, type ErrorCode } from '#common/errors.ts'
import { dev } from '../../log/dev-log.ts'
import { endReaders } from './readers.ts'

/**
 * On Windows, and wherever a sync program looks after a folder, nobody can rename or remove a file that somebody else
 * has open: a virus scanner, an indexer, a transcoder, a reader. Mostly it lasts a moment.
 */
const HELD: ErrorCode[] = ['EPERM', 'EACCES', 'EBUSY']
const LONGEST_MS = 5000
/** For what others wait for meanwhile: enough for a scanner, and to end our own readers. */
export const MOMENT_MS = 1000

/** Does something to a file, and again for some seconds while others hold it. */
export async function patiently<T>(
  work: () => T | Promise<T>,
  held = HELD,
  longest_ms = LONGEST_MS,
): Promise<T> {
  const last_try = performance.now() + longest_ms
  for (let pause = 10; ; pause = Math.min(2 * pause, 500)) {
    try {
      return await work()
    } catch (error) {
      if (!held.includes(codeOf(error)) || performance.now() > last_try) throw error
    }
    await wait(pause)
  }
}

/** Ends our own readers of some places as well: after a third of a second it is no scanner that holds them. */
function insistently<T>(
  places: string[],
  work: () => Promise<T>,
  held = HELD,
  longest_ms = LONGEST_MS,
): Promise<T> {
  let tries = 0
  return patiently(
    () => {
      if (++tries > 5) places.forEach(endReaders)
      return work()
    },
    held,
    longest_ms,
  )
}

export const rename = (from: string, to: string, longest_ms = LONGEST_MS) =>
  insistently([from, to], () => fs.rename(from, to), HELD, longest_ms)

/** Removes what a folder holds in small steps: thousands at once would keep the threads that read and save for everybody. */
async function empty(folder: string): Promise<void> {
  const entries = await fs.readdir(folder, { withFileTypes: true }).catch(() => [])
  const remove = (entry: Dirent) => fs.rm(path.join(folder, entry.name), { force: true })
  const files = entries.filter((entry) => !entry.isDirectory())
  for (let n = 0; n < files.length; n += 20) await Promise.all(files.slice(n, n + 20).map(remove))
  for (const entry of entries.filter((entry) => entry.isDirectory())) {
    await empty(path.join(folder, entry.name))
    await fs.rmdir(path.join(folder, entry.name)).catch(() => {})
  }
}

/** A folder isn't empty yet while somebody still writes into it, or holds what was just removed from it. */
export const rm = (full_path: string, options?: Parameters<typeof fs.rm>[1]) =>
  insistently(
    [full_path],
    async () => {
      // mostly there is nothing, and the library looks several times, while others may wait for the turn
      const found = lstatSync(full_path, { throwIfNoEntry: false })
      if (!found && options?.force) return
      // of a link to a folder elsewhere, only the link goes
      if (options?.recursive && found?.isDirectory()) await empty(full_path)
      await fs.rm(full_path, options)
    },
    options?.recursive ? [...HELD, 'ENOTEMPTY'] : HELD,
  )

/** Removes a file, but not another one that took its place while somebody held it. */
export const rmWhile = (full_path: string, isSame: () => Promise<boolean>) =>
  insistently([full_path], async () => {
    if (await isSame()) await fs.rm(full_path, { force: true })
  })

/** Removes what nobody needs any more. Never fails, since what was to be done is done by then. */
export async function discard(full_path: string): Promise<void> {
  await rm(full_path, { recursive: true, force: true }).catch((error) =>
    dev.error('This was left behind:', full_path, error),
  )
}
