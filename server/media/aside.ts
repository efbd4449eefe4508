import { rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { asideIn } from '../store/disk/aside.ts'

/** Makes a file under another name and renames it when it is whole, so that a half-made one is never trusted. */
export async function writeAside(target: string, write: (aside: string) => Promise<unknown>): Promise<void> {
  const aside = asideIn(dirname(target))
  try {
    await write(aside)
    await rename(aside, target)
  } catch (error) {
    await rm(aside, { force: true })
    throw error
  }
}
