import { isAccount, isWithin, parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { getFolderSlugs, readFolderMeta } from '../store/folders/read.ts'
import { getPathToType } from '../store/paths.ts'
import { admits, demandRight, demandVisit, may, policyOf } from './allow.ts'
import { allowance } from './allowance.ts'
import type { Caller } from './credentials.ts'
import { demandSignupPassword } from './instance-passwords.ts'
import { Refusal } from './refusal.ts'

/**
 * In bytes: strangers may add people and topics, and whoever makes spaces may add typefaces, and every page loads these lists.
 * A large school signs up in a morning, and then one person a minute. People read of the pause, too.
 */
const additions = allowance({ free: 1_000_000, pause: 60 })
/** What each person adds besides, a name or an invitation, whatever somebody else at their address takes. */
const own_additions = allowance({ free: 1000, pause: 60_000 })
/** Spaces, projects and what these hold: a list of twenty thousand would open in minutes. */
const long_list = 500
/** What each person still begins in longer ones. */
const beginnings = allowance({ free: 1000, pause: 60_000 })
/** What a record takes besides what somebody writes into it. */
const bare = 500

const lengthOf = (value: unknown) => Buffer.byteLength(JSON.stringify(value ?? ''))

/** Lets somebody add a folder, however it comes about. To be asked before the work begins. */
export async function demandAddition(path_to_type: ContentPath, fields: Fields, caller: Caller) {
  // whoever named thousands of lists that can't be would have what they took forgotten
  getPathToType(path_to_type)
  if (policyOf(path_to_type) === 'everyone') await demandSignupPassword(fields.signup_password, caller)
  await demandRoom(path_to_type, fields, caller)
}

/**
 * Lets somebody make a list longer by new fields, of a new record or of a folder that is in it. Records of spaces, and of all
 * that these hold, may be long: lists show them in short.
 */
export async function demandRoom(
  path_to_type: ContentPath,
  fields: Fields,
  caller: Caller,
  path_to_folder?: ContentPath,
) {
  if (isWithin(path_to_type, 'spaces')) return
  if (await may('admin', { path_to_folder: ROOT, person: caller.person })) return
  const stored: Fields = path_to_folder ? await readFolderMeta(path_to_folder) : {}
  let bytes = path_to_folder ? 0 : bare
  for (const name of Object.keys(fields))
    bytes += Math.max(0, lengthOf(fields[name]) - lengthOf(stored[name]))
  // a new account would have as much of its own, enough for the next one
  const is_account = !path_to_folder && policyOf(path_to_type) === 'everyone'
  if (caller.person && !is_account && own_additions.take(`${path_to_type} ${caller.person}`, bytes)) return
  if (!additions.take(`${path_to_type} ${caller.from}`, bytes))
    throw new Refusal(429, 'too_many_additions', `Too much new in ${path_to_type} from one address`)
}

/** `admits` for a new folder. */
export const admitsNew = (caller: Caller) => async (path_to_type: ContentPath) => {
  await demandVisit(caller)
  const { person, from } = caller
  await demandRight('create', { path_to_folder: parentPath(path_to_type), path_to_type, person })
  if (!isWithin(path_to_type, 'spaces') || (await getFolderSlugs(path_to_type)).length < long_list) return
  if (beginnings.take(person ?? from) || (await may('admin', { path_to_folder: ROOT, person }))) return
  throw new Refusal(429, 'too_many_additions', `Too much new in ${path_to_type} of ${person ?? from}`)
}

/** `admits` for new fields of a folder. Whoever a thief named in an account would stay its administrator for good. */
export const admitsFields = (fields: Fields, caller: Caller) => async (path_to_folder: ContentPath) => {
  await admits('admin', caller)(path_to_folder)
  if (isAccount(path_to_folder) && ('$admins' in fields || '$contributors' in fields))
    await demandRight('admin', { path_to_folder: ROOT, person: caller.person })
  await demandRoom(parentPath(path_to_folder), fields, caller, path_to_folder)
}
