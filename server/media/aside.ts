import { AsyncLocalStorage } from 'node:async_hooks'
import { renameSync } from 'node:fs'
import { dirname } from 'node:path'
import { asideIn } from '../store/disk/aside.ts'
import { discard, patiently } from '../store/disk/patience.ts'

/** What is made from a media that may be removed meanwhile, or replaced by another one of its name. */
export interface Work {
  is_wanted: boolean
}

const current = new AsyncLocalStorage<Work>()
export const asWork = <Result>(work: Work, make: () => Promise<Result>) => current.run(work, make)
export const isWanted = () => current.getStore()?.is_wanted !== false

/** Makes a file under another name and renames it when it is whole, so that a half-made one is never trusted. */
export async function writeAside(target: string, write: (aside: string) => Promise<unknown>): Promise<void> {
  const aside = asideIn(dirname(target))
  try {
    await write(aside)
    await patiently(() => {
      if (!isWanted()) throw new Error('The media was removed')
      // At once, or a removal could come between.
      renameSync(aside, target)
    })
  } catch (error) {
    await discard(aside)
    throw error
  }
}
