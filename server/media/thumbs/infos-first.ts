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

/** What the making of a thumbnail waits for; nothing when no picture of its folder is being read. */
export const infosRead = (folder: string) => busy.get(folder)?.promise
