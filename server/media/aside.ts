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
export const writeAside = (target: string, write: (aside: string) => Promise<unknown>) =>
  writeAllAside([target], ([aside]) => write(aside!))

export async function writeAllAside(targets: string[], write: (asides: string[]) => Promise<unknown>) {
  await demandRoom(dirname(targets[0]!), 0, HALF_OF_IT)
  const asides = targets.map((target) => asideIn(dirname(target)))
  try {
    await write(asides)
    for (const [place, target] of targets.entries())
      await patiently(() => {
        demandWanted()
        // At once, or a removal could come between.
        renameSync(asides[place]!, target)
      })
  } catch (error) {
    await Promise.all(asides.map(discard))
    throw error
  }
}
