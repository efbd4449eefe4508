import { AsyncLocalStorage } from 'node:async_hooks'
import { renameSync } from 'node:fs'
import { dirname } from 'node:path'
import { asideIn } from '../store/disk/aside.ts'
import { demandRoom, HALF_OF_IT } from '../store/disk/free-space.ts'
import { discard, patiently } from '../store/disk/patience.ts'

/** Ends what is made from a media that is removed meanwhile, or replaced by another one of its name. */
const current = new AsyncLocalStorage<AbortSignal>()
export const endingWith = <Result>(signal: AbortSignal, make: () => Promise<Result>) =>
  current.run(signal, make)
export const isWanted = () => !current.getStore()?.aborted
export function demandWanted() {
  if (!isWanted()) throw new Error('Nobody needs it any more')
}

/** For programs that are started on the way: on Windows, nobody removes a film that one of them has open. */
export const untilUnwanted = () => ({ signal: current.getStore(), killSignal: 'SIGKILL' }) as const

/** Makes a file under another name and renames it when it is whole, so that a half-made one is never trusted. */
export async function writeAside(target: string, write: (aside: string) => Promise<unknown>): Promise<void> {
  await demandRoom(dirname(target), 0, HALF_OF_IT)
  const aside = asideIn(dirname(target))
  try {
    await write(aside)
    await patiently(() => {
      demandWanted()
      // At once, or a removal could come between.
      renameSync(aside, target)
    })
  } catch (error) {
    await discard(aside)
    throw error
  }
}
