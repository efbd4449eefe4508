import { folderAbove } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { inBackground } from '../log/background.ts'
import { notices } from '../notices.ts'
import { mayOpen } from '../rights/allow.ts'
import { readFolderMeta } from '../store/folders/read.ts'

/** The fields about rights, and whether a new value may end that of somebody. */
const rights_fields: Record<string, (now: unknown, former: unknown, is_for_all: boolean) => boolean> = {
  $status: (now) => now === 'private',
  $admins: mayLack,
  $contributors: mayLack,
  general_password: Boolean,
  require_signup_to_contribute: Boolean,
}

/**
 * Whether somebody of a list may not be in the next one. Each may be a word, or nothing. In what a private place holds,
 * "everyone" are not all.
 */
function mayLack(now: unknown, former: unknown, is_for_all: boolean) {
  if (now === 'everyone' && is_for_all) return false
  const people = new Set(Array.isArray(now) ? now : [])
  return Array.isArray(former) ? former.some((person) => !people.has(person)) : Boolean(former)
}

/** Whoever is to lose a right could come back by a change that waits less than the one that ends it: all wait alike. */
export const concernRights = (fields: Fields) => Object.keys(rights_fields).some((name) => name in fields)

/** Whether new fields of a folder may end somebody's rights. Who only adds people disturbs nobody. */
export async function mayEndRights(path_to_folder: ContentPath, fields: Fields): Promise<boolean> {
  if (!concernRights(fields)) return false
  const stored: Fields = await readFolderMeta(path_to_folder)
  const above = folderAbove(path_to_folder)
  const is_for_all = !above || (await mayOpen({ path_to_folder: above, person: undefined }))
  const isNew = (name: string) => name in fields && fields[name] !== stored[name]
  return Object.entries(rights_fields).some(
    ([name, mayEnd]) => isNew(name) && mayEnd(fields[name], stored[name], is_for_all),
  )
}

/** Has those who are in a folder judged anew when rights may have ended there. */
export function onEndedRights(work: string, judge: (path_to_folder: ContentPath) => Promise<unknown>) {
  notices.on('rightsEnded', (path_to_folder) => inBackground(work, judge(path_to_folder)))
}
