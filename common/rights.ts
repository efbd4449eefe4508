import { lastSegment, parentPath } from './paths.ts'
import type { ContentPath, RightsFields } from './records.ts'
import type { SchemaItem } from './schema.ts'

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
  /** Who may create folders of this type, as the schema says (`$can_be_created_by`). */
  policy?: SchemaItem['$can_be_created_by']
}

/** Why somebody may do something, for the log; false when they may not. */
export type Reason = string | false

/** May change the folder itself: its fields, its rights, its removal. */
export const canAdmin = (standing: Standing) => whyAdmin(standing) !== false

/** May add and change what is in the folder. */
export const canContribute = (standing: Standing) => whyContribute(standing) !== false

export function isInstanceAdmin({ instance, person }: Pick<Standing, 'instance' | 'person'>): boolean {
  return canAdmin({ instance, line: [instance], person })
}

/**
 * May open the folder by its address. Accounts are open to all, since every page shows who made what; of what a private
 * space or project holds, only publications are, which are made to be shown by their link.
 */
export function canOpen(standing: Standing): boolean {
  const [folder] = standing.line
  const is_open = folder?.$status !== 'private' && (isPublication(folder?.$path) || opensAround(standing))
  return is_open || standing.policy === 'everyone' || canContribute(standing)
}

/** May open the folder that holds it, if one does. */
const opensAround = ({ instance, line: [, ...above], person }: Standing): boolean =>
  !above.length || canOpen({ instance, line: above, person })

/** May find the folder in lists. An `invisible` one still opens for those who were given its address. */
export function canSee(standing: Standing): boolean {
  const status = standing.line[0]?.$status
  return (status !== 'private' && status !== 'invisible') || canContribute(standing)
}

export const isPublication = (path_to_folder: ContentPath = '') =>
  lastSegment(parentPath(path_to_folder)) === 'publications'

/** Whom a private project shut out has no right in what it holds, whoever is named there. */
const isShutOut = (standing: Standing) => standing.line.length > 2 && !opensAround(standing)

/**
 * Everyone are those whom a private space lets in, while others work only in those of its projects that name them; and where
 * only people with an account write, those who are logged in.
 */
const isForEveryone = (people: RightsFields['$admins'], standing: Standing) =>
  people === 'everyone' && opensAround(standing) && !mustLogIn(standing)

export function whyAdmin(standing: Standing): Reason {
  const { instance, line, person } = standing
  const [folder, ...above] = line
  if (!folder || mustSignUp(standing) || isShutOut(standing)) return false
  if (isForEveryone(folder.$admins, standing) || instance.$admins === 'everyone')
    return 'Folder opened to any contributors'

  // before those above are asked, or a first-level folder could be one that nobody may change
  if (lists(instance.$admins, person)) return 'Token is instance admin'
  const parent = { instance, line: above, person }
  if (folder.$admins === 'parent_contributors') return inherited(whyContribute(parent))

  if (person !== undefined && person === folder.$path) return 'Token editing self'
  if (lists(folder.$admins, person)) return 'Token is local admin'
  return inherited(whyAdmin(parent))
}

export function whyContribute(standing: Standing): Reason {
  const { line, person } = standing
  const [folder] = line
  if (!folder || mustSignUp(standing) || isShutOut(standing) || mustLogIn(standing)) return false
  if ([folder.$contributors, folder.$admins].some((people) => isForEveryone(people, standing)))
    return 'Folder opened to any contributors or admins'
  if (person !== undefined && person === folder.$path) return 'Token editing self'
  if (lists(folder.$contributors, person)) return 'Token is contributor'
  return whyAdmin(standing)
}

/** Why somebody may create a folder of the type of `policy` in the folder asked about. */
export function whyCreate(standing: Standing): Reason {
  const { person, policy } = standing
  if (policy === 'everyone') return 'Folder contribution allowed to all according to schema'
  if (policy === 'logged-in')
    return person ? 'Folder contribution allowed to logged-in users according to schema' : false
  return whyContribute(standing)
}

const mustLogIn = ({ person, policy }: Standing) => policy === 'logged-in' && !person

function mustSignUp({ instance, person }: Pick<Standing, 'instance' | 'person'>) {
  return !person && instance.require_signup_to_contribute === true
}

function lists(people: RightsFields['$admins'], person: ContentPath | undefined) {
  return person !== undefined && Array.isArray(people) && people.includes(person)
}

function inherited(reason: Reason): Reason {
  return reason && `Parent inheritance: ${reason}`
}
