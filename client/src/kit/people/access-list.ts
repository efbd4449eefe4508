import type { ContentPath } from '#common/records.ts'
import { mergeLists } from '../saving/merge-lists.ts'

/** Who is let in, while it is edited: everyone, no one, or these accounts. */
export type Access = 'everyone' | 'noone' | ContentPath[]

/** Accounts that are gone leave the list; `exists` must answer yes for as long as it can't tell. */
export function readAccess(stored: unknown, exists: (path: ContentPath) => boolean = () => true): Access {
  if (stored === 'everyone' || stored === 'noone') return stored
  if (!Array.isArray(stored)) return []
  return stored.length ? stored.filter(exists) : 'noone'
}

export function writeAccess(access: Access): 'everyone' | ContentPath[] {
  return access === 'noone' ? [] : access
}

/** Of two people who change the same list, each adds and removes; who opens or closes it altogether has the say. */
export function mergeAccess({
  before,
  mine,
  theirs,
}: {
  before: Access
  mine: Access
  theirs: Access
}): Access {
  if (!Array.isArray(mine) || !Array.isArray(theirs)) return mine
  return mergeLists({ before: Array.isArray(before) ? before : [], mine, theirs })
}

/** Everybody who is named, once, the person who looks first. */
export function participantsOf(lists: unknown[], self?: ContentPath): ContentPath[] {
  const named = new Set<ContentPath>(lists.filter(Array.isArray).flat())
  return self && named.delete(self) ? [self, ...named] : [...named]
}
