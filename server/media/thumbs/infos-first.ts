import { setTimeout as wait } from 'node:timers/promises'

/** The thumbnail folders of those pictures whose information is being read. */
const busy = new Map<string, PromiseWithResolvers<void> & { readings: number }>()

/**
 * Reads the information of a picture before thumbnails are made in its folder. A list waits for the one and not for
 * the other, which would take all cores from it.
 */
export async function infosFirst<Infos>(folder: string, read: () => Promise<Infos>): Promise<Infos> {
  const here = busy.get(folder) ?? { ...Promise.withResolvers<void>(), readings: 0 }
  busy.set(folder, here)
  here.readings++
  try {
    return await read()
  } finally {
    // A little later, since the list goes on with its next pictures.
    setTimeout(() => {
      if (--here.readings > 0) return
      busy.delete(folder)
      here.resolve()
    }, 5)
  }
}

/** A class may send photos to one project without a pause. */
const LONGEST_MS = 1000

/** Resolves when a thumbnail may be made: at once when no picture of its folder is being read. */
export const infosRead = async (folder: string) =>
  Promise.race([busy.get(folder)?.promise, wait(LONGEST_MS, undefined, { ref: false })])
