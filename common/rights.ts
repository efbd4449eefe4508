import type { ContentPath, RightsFields } from './records.ts'

/**
 * Who asks, and what the rights of a folder depend on. The server fills this from stored meta files to decide,
 * the client from the records it holds to show the right buttons.
 */
export interface Standing {
  /** The rights of the instance: its root folder. */
  instance: RightsFields & { require_signup_to_contribute?: boolean }
  /** The folder asked about, then the folders that hold it, from the inside out; only the root for the root. */
  line: RightsFields[]
  /** The account that is logged in, when one is. */
  person?: ContentPath
  /** Set for folder types that only logged-in people may write in, such as chats. */
  needs_login?: boolean
}

function lists(people: RightsFields['$admins'], person: ContentPath | undefined) {
  return person !== undefined && Array.isArray(people) && people.includes(person)
}

export function isInstanceAdmin({ instance, person }: Pick<Standing, 'instance' | 'person'>): boolean {
  return instance.$admins === 'everyone' || lists(instance.$admins, person)
}

/** May change the folder itself: its fields, its rights, its removal. */
export function canAdmin(standing: Standing): boolean {
  const { line, person } = standing
  const [folder, ...above] = line
  if (isInstanceAdmin(standing)) return true
  if (!folder) return false
  if (folder.$admins === 'everyone') return true
  const parent = { ...standing, line: above }
  if (folder.$admins === 'parent_contributors') return above.length > 0 && canContribute(parent)
  if (person !== undefined && person === folder.$path) return true
  return lists(folder.$admins, person) || (above.length > 0 && canAdmin(parent))
}

/** May add and change what is in the folder. */
export function canContribute(standing: Standing): boolean {
  const { instance, line, person } = standing
  const [folder] = line
  if (!person && (standing.needs_login || instance.require_signup_to_contribute)) return false
  if (folder && (folder.$contributors === 'everyone' || lists(folder.$contributors, person))) return true
  return canAdmin(standing)
}

export function isPrivate(folder: RightsFields): boolean {
  return folder.$status === 'private' || folder.$status === 'invisible'
}

/** May be shown the folder in lists and open it. */
export function canSee(standing: Standing): boolean {
  const [folder] = standing.line
  return !folder || !isPrivate(folder) || canContribute({ ...standing, needs_login: false })
}
