import { setImmediate as nextRound, setTimeout as wait } from 'node:timers/promises'
import type { ContentPath } from '#common/records.ts'
import { inBackground } from '../../log/background.ts'
import { binName } from '../schema.ts'

const underway = new Map<ContentPath, Promise<unknown>>()
const missing = Symbol()

/**
 * The pictures of a file or folder that are there already. A list never waits for one that isn't made yet, since a
 * single drawing could hide a whole space: `tell` gets it once it is there. Nobody hears of changes in bins, so those
 * who look into one wait a moment.
 */
export async function picturesNow<Made>(
  path: ContentPath,
  making: Promise<Made>,
  tell: (made: Made) => unknown,
): Promise<Made | undefined> {
  const patience = path.split('/').includes(binName()) ? wait(1000, missing) : nextRound(missing)
  const made = await Promise.race([making, patience])
  if (made !== missing) return made as Made
  const told = making.then(tell).finally(() => underway.delete(path))
  underway.set(path, told)
  inBackground(`the pictures of ${path}`, told)
  return undefined
}

/** Resolves when the pictures that a record was read without are there, or can't be made. */
export const latePictures = (path: ContentPath) => underway.get(path)
