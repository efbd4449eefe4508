import type { ContentPath } from '#common/records.ts'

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

/** Everybody who is named, once, the person who looks first. */
export function participantsOf(lists: unknown[], self?: ContentPath): ContentPath[] {
  const named = new Set<ContentPath>(lists.filter(Array.isArray).flat())
  return self && named.delete(self) ? [self, ...named] : [...named]
}
