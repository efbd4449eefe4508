import { setImmediate as nextRound, setTimeout as wait } from 'node:timers/promises'
import type { ContentPath } from '#common/records.ts'
import { inBackground } from '../../log/background.ts'

const underway = new Map<ContentPath, Promise<unknown>>()
const missing = Symbol()

/**
 * The pictures of a file or folder that are there already. A list never waits for one that isn't made yet, since a
 * single drawing could hide a whole space: `tell` gets it once it is there.
 */
export async function picturesNow<Made>(
  path: ContentPath,
  making: Promise<Made>,
  tell: (made: Made) => unknown,
): Promise<Made | undefined> {
  const made = await Promise.race([making, nextRound(missing)])
  if (made !== missing) return made as Made
  const told = making.then(tell).finally(() => underway.delete(path))
  underway.set(path, told)
  inBackground(`the pictures of ${path}`, told)
  return undefined
}

/** Resolves when the pictures that a record was read without are there, or can't be made. */
export const latePictures = (path: ContentPath) => underway.get(path)

interface Shown {
  $path: ContentPath
  /** Of folders, a file. */
  $preview?: unknown
}

const lateOf = ({ $path, $preview }: Shown) =>
  latePictures($path) ?? latePictures(($preview as Shown | undefined)?.$path ?? '')

/**
 * Reads the list of a bin. Nobody hears of changes there, so those who look into one wait a moment for its pictures,
 * and learn whether some are still being made.
 */
export async function readPatiently<Item extends Shown>(read: () => Promise<Item[]>) {
  const items = await read()
  const late = items.flatMap((item) => lateOf(item) ?? [])
  if (late.length === 0) return { items }
  await Promise.race([Promise.allSettled(late), wait(1000)])
  const now = await read()
  return { items: now, ...(now.some(lateOf) && { is_unfinished: true as const }) }
}
