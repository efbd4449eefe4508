import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { unless } from '#common/errors.ts'
import { FOLDER_META } from '../meta-file.ts'
import { rm } from './patience.ts'
import { isOfServer } from './removed.ts'
import { sideBySide } from './slices.ts'
import { copyTree, type CopyFile } from './tree.ts'

/** By the path of each file: what tells whether it has been written since. */
type Stamps = Map<string, string>

async function stampsIn(folder: string): Promise<Stamps> {
  const entries = await readdir(folder, { withFileTypes: true, recursive: true })
  const files = entries.filter((entry) => !entry.isDirectory() && !isOfServer(entry.name))
  const stamps = await sideBySide(files, async ({ parentPath, name }) => {
    const full_path = path.join(parentPath, name)
    const found = await stat(full_path).catch(unless('ENOENT'))
    const place = path.relative(folder, full_path).replaceAll(path.sep, '/')
    return [place, `${found?.ino} ${found?.size} ${found?.mtimeMs}`] as const
  })
  const found = new Map(stamps.toSorted())
  found.delete(FOLDER_META)
  return found
}

/** Copies a folder in which people go on working, until it holds all that they did. Its own fields are the caller's. */
export function currentCopy(full_path: string, copy: CopyFile) {
  let copied: Stamps = new Map()

  /** Brings what is new in the folder, or has changed since the last time. */
  async function update(source: string) {
    const stamps = await stampsIn(source)
    const isSame = (place: string) => copied.get(place) === stamps.get(place)
    for (const place of copied.keys())
      if (!isSame(place)) await rm(path.join(full_path, place), { force: true })
    await copyTree(source, full_path, {
      takes: async (place, is_directory) => is_directory || !isSame(place),
      copy,
    })
    copied = stamps
  }

  const isCurrent = async (source: string) => isDeepStrictEqual(await stampsIn(source), copied)

  return { full_path, update, isCurrent }
}

export type CurrentCopy = ReturnType<typeof currentCopy>
