import { existsSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { runtime } from '../../runtime.ts'

/** iCloud takes files away that were long unused, and leaves `.photo.jpg.icloud` in their place. */
export const standsFor = (name: string) => /^\.(.+)\.icloud$/.exec(name)?.[1] ?? name

/** They come with the first start of a place, once it is filled. */
export const signs_of_use = ['archives', 'journal', 'thumbs', 'tokens.json']

/** Systems put these into folders that people look into. */
const isOfSystem = (name: string) => /^(\.|desktop\.ini$|thumbs\.db$)/i.test(name)

/**
 * Finds what a class left in a folder that lacks its `meta.txt`, and gives its path there. The beginnings of default
 * files come from a first start that was interrupted.
 */
export async function findWork(folder: string, default_content: string): Promise<string | undefined> {
  const types = Object.keys(runtime.settings.schema.$folders ?? {})
  for (const name of await readdir(folder)) {
    const is_elsewhere = name !== standsFor(name)
    if (signs_of_use.includes(standsFor(name))) return name
    if (is_elsewhere && [...types, 'meta.txt'].includes(standsFor(name))) return name
    const found = types.includes(name) && (await findIn(name))
    if (found) return found
  }

  async function findIn(place: string): Promise<string | undefined> {
    for (const entry of await readdir(path.join(folder, place), { withFileTypes: true })) {
      const is_elsewhere = entry.name !== standsFor(entry.name)
      if (!is_elsewhere && isOfSystem(entry.name)) continue
      const here = path.join(place, entry.name)
      const original = path.join(default_content, here)
      if (is_elsewhere || !existsSync(original)) return here
      if (entry.isDirectory()) {
        const found = await findIn(here)
        if (found) return found
      } else if (!(await isBeginning(path.join(folder, here), original))) return here
    }
  }
}

async function isBeginning(part: string, whole: string): Promise<boolean> {
  const [found, original] = await Promise.all([readFile(part), readFile(whole)])
  return original.subarray(0, found.length).equals(found)
}
