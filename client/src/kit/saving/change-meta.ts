import { codeOf } from '#common/errors.ts'
import { parentPath } from '#common/paths.ts'
import type { ContentPath, Fields, FileRecord, FolderRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import type { Patience } from '@/core/api/http.ts'
import { getFromCache } from '@/core/rights.ts'
import { wait } from '@/core/values/wait.ts'

/** More people than this never change one list in the same instant. */
const MOST_ATTEMPTS = 200

/**
 * Saves what `change` makes of the fields as they are `known`; when somebody else was faster, what it makes of theirs,
 * so that both changes last. Nothing is sent when there is nothing to change. Answers with the fields as stored.
 */
export async function changeMeta({
  path,
  known,
  change,
  isApart,
  patience,
}: {
  /** Asked for at each request where its folder may move meanwhile. */
  path: ContentPath | (() => Promise<ContentPath>)
  known: Fields
  change: (stored: Fields) => Fields | undefined | Promise<Fields | undefined>
  /** Whether those who write the same text don't have it from here. */
  isApart?: () => boolean
  patience?: Patience
}): Promise<Fields> {
  const place = typeof path === 'string' ? () => path : path
  let stored = known
  for (let attempt = 1; ; attempt++) {
    const new_meta = await change(stored)
    if (!new_meta) return stored
    try {
      await api.updateMeta({ path: await place(), new_meta, known: stored, is_apart: isApart?.(), patience })
      return { ...stored, ...new_meta }
    } catch (error) {
      if (codeOf(error) !== 'changed_meanwhile' || attempt === MOST_ATTEMPTS) throw error
      // of thirty who all try again at once, one succeeds: most of the work would be for nothing
      if (attempt > 1) await wait(Math.random() * 100 * attempt)
      const record = await readNow(await place(), patience)
      stored = Object.fromEntries(Object.keys(known).map((name) => [name, record[name]]))
    }
  }
}

/** The record as this page holds it. */
export function heldRecord(path: ContentPath): FolderRecord | FileRecord | undefined {
  if (!path.endsWith('.meta.txt')) return getFromCache(path)
  return getFromCache(parentPath(path))?.$files?.find(({ $path }) => $path === path)
}

/** The record as it is stored now, however old the one on screen is. Long texts don't come with it. */
export async function readNow(path: ContentPath, patience?: Patience): Promise<Fields> {
  if (!path.endsWith('.meta.txt')) return api.getFolder({ path, patience, no_files: true })
  const file = await api.getFile({ path, patience })
  const is_long = file.$content === undefined && ['text', 'table'].includes(file.$type ?? '')
  return is_long ? { ...file, $content: await api.getText({ media: file }) } : file
}
