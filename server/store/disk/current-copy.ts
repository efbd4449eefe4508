import { stat } from 'node:fs/promises'
import { FOLDER_META } from '../meta-file.ts'
import { rm } from './patience.ts'
import { copyTree, type CopyFile } from './tree.ts'

/**
 * A copy of a folder in which people go on working. Each call brings what is new there or has changed since it was
 * copied; the folder's own fields are the caller's.
 */
export function currentCopy(full_path: string) {
  /** By the place of each copy: what tells whether its file has been written since. */
  const copied = new Map<string, string>()
  const remove = async (place: string) => {
    if (copied.delete(place)) await rm(place, { force: true })
  }

  return async (source: string, copy: CopyFile) => {
    const present = new Set<string>()
    const bring: CopyFile = async (file, place) => {
      const { ino, size, mtimeMs } = await stat(file)
      present.add(place)
      const stamp = `${ino} ${size} ${mtimeMs}`
      if (copied.get(place) === stamp) return
      await remove(place)
      await copy(file, place)
      copied.set(place, stamp)
    }
    await copyTree(source, full_path, { takes: async (place) => place !== FOLDER_META, copy: bring })
    for (const place of copied.keys()) if (!present.has(place)) await remove(place)
  }
}
