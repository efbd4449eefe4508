import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { unless } from '#common/errors.ts'
import { FOLDER_META } from '../meta-file.ts'
import { rm } from './patience.ts'
import { isOfServer } from './removed.ts'
import { sideBySide } from './slices.ts'
import { copyTree, type CopyFile } from './tree.ts'

/** By the path of each file: what tells whether it has been written since. */
async function stampsIn(folder: string): Promise<Map<string, string>> {
  const entries = await readdir(folder, { withFileTypes: true, recursive: true })
  const files = entries.filter((entry) => !entry.isDirectory() && !isOfServer(entry.name))
  const stamps = await sideBySide(files, async ({ parentPath, name }) => {
    const full_path = path.join(parentPath, name)
    const found = await stat(full_path).catch(unless('ENOENT'))
    const place = path.relative(folder, full_path).replaceAll(path.sep, '/')
    return [place, `${found?.ino} ${found?.size} ${found?.mtimeMs}`] as const
  })
  return new Map(stamps.filter(([place]) => place !== FOLDER_META))
}

/**
 * A copy of a folder in which people go on working. Each call brings what is new there or has changed since the last one;
 * the folder's own fields are the caller's.
 */
export function currentCopy(full_path: string) {
  let copied = new Map<string, string>()
  return async (source: string, copy: CopyFile) => {
    const stamps = await stampsIn(source)
    const isSame = (place: string) => copied.get(place) === stamps.get(place)
    for (const place of copied.keys())
      if (!isSame(place)) {
        await rm(path.join(full_path, place), { force: true })
        copied.delete(place)
      }
    const takes = async (place: string, is_directory: boolean) => is_directory || !isSame(place)
    await copyTree(source, full_path, { takes, copy })
    copied = stamps
  }
}
