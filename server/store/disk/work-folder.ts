import { randomInt } from 'node:crypto'
import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { runtime } from '../../runtime.ts'

export const getPathToCache = (...pieces: string[]) => path.join(runtime.pathToCache, ...pieces)

export function createUniqueName(prefix = 'prefix'): string {
  const three = randomInt(36 ** 3)
    .toString(36)
    .padStart(3, '0')
  return `${prefix}_${Date.now()}-${three}`
}

/** Makes a new folder in the work folder and answers with its absolute path. */
export async function createUniqueFolderInCache(prefix = 'folder'): Promise<string> {
  const full_path = getPathToCache(createUniqueName(prefix))
  const is_new = await mkdir(full_path, { recursive: true })
  return is_new ? full_path : createUniqueFolderInCache(prefix)
}

/** An absolute path for one new file in a new folder of its own; the file itself is the caller's to make. */
export async function createUniqueFilenameInCache(ext?: string): Promise<string> {
  return path.join(await createUniqueFolderInCache(), ext ? `document.${ext}` : 'document')
}
