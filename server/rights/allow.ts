import { codeOf } from '#common/errors.ts'
import { folderAbove, folderLine, parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath, FolderRecord } from '#common/records.ts'
import {
  canOpen,
  canSee,
  isPublication,
  whyAdmin,
  whyContribute,
  whyCreate,
  type Reason,
  type Standing,
} from '#common/rights.ts'
import type { SchemaItem } from '#common/schema.ts'
import { readFolderMeta } from '../store/folders/read.ts'
import { getPathToFolder } from '../store/paths.ts'
import { parseAndCheckSchema } from '../store/schema.ts'
import type { Caller } from './credentials.ts'
import { demandInstancePassword } from './instance-passwords.ts'
import { Refusal } from './refusal.ts'

const tests = { admin: whyAdmin, contribute: whyContribute, create: whyCreate }
export type Right = keyof typeof tests

/** Where somebody wants to do something: a folder, or the type in it that the request is about. */
export interface Where {
  path_to_folder: ContentPath
  path_to_type?: ContentPath
  person: ContentPath | undefined
}

async function reasonFor(right: Right, where: Where): Promise<Reason> {
  return tests[right](await standingOf(where, right === 'admin' ? readEvenDamaged : readStored))
}

export const may = async (right: Right, where: Where) => (await reasonFor(right, where)) !== false

/** Answers with what gives somebody the right, for the log. */
export async function demandRight(right: Right, where: Where): Promise<string> {
  const reason = await reasonFor(right, where)
  if (reason) return reason
  const what = right === 'admin' ? 'admin' : 'contribute to'
  throw new Refusal(403, 'not_allowed', `not allowed to ${what} folder ${where.path_to_folder}`)
}

/**
 * Asks for a right once more where and when the work of a request lands, which may be minutes later and in another
 * place: the store asks for it, as `admit`, in the turn of the change. Whoever has logged out meanwhile still gets
 * what they have begun, while somebody whose login ended with the password is nobody by then.
 */
export const admits = (right: Right, caller: Caller) => async (path_to_folder: ContentPath) => {
  await demandVisit(caller)
  await demandRight(right, { path_to_folder, person: caller.person })
}

/** A visitor has no right but by the password of the place, which may have changed since. */
export const demandVisit = async (caller: Caller) => caller.person ?? demandInstancePassword(caller)

export const mayOpen = async ({ person, ...where }: Where) => (await whoMayOpen(where))(person)

/** The same for many people, by the rights as they stand at this moment. */
export async function whoMayOpen(
  where: Omit<Where, 'person'>,
): Promise<(person: ContentPath | undefined) => boolean> {
  const standing = await standingOf({ ...where, person: undefined })
  return (person) => canOpen({ ...standing, person })
}

/** Whether somebody finds a folder by themselves. An `invisible` one is for those who were given its address. */
export async function mayFind(where: Where): Promise<boolean> {
  const standing = await standingOf(where)
  return canOpen(standing) && canSee(standing)
}

/**
 * May learn where a folder has gone. A publication opens by its address, so in a private project only those learn it who may
 * open that.
 */
export async function mayFollow(path_to_folder: ContentPath, person: ContentPath | undefined) {
  const around = isPublication(path_to_folder) ? folderAbove(path_to_folder) : undefined
  const opens = (path_to_folder: ContentPath) => mayOpen({ path_to_folder, person }).catch(() => false)
  return (await opens(path_to_folder)) && (around === undefined || opens(around))
}

/** Reads what is stored and nothing else: a check must not make the thumbnails of a folder nobody has opened yet. */
async function standingOf(
  { path_to_folder, path_to_type, person }: Where,
  readOwn = readStored,
): Promise<Standing> {
  getPathToFolder(path_to_folder) // a request may name a hundred thousand folders in each other
  const [, ...around] = folderLine(path_to_folder)
  // first: it may be long and wait for its turn, while somebody is shut out of what is around it
  const own = path_to_folder === ROOT ? undefined : await readOwn(path_to_folder)
  const instance = await readStored(ROOT)
  const above = await Promise.all(around.map(readStored))
  const type = path_to_type ?? parentPath(path_to_folder)
  return { instance, line: own ? [own, ...above] : [instance], person, policy: policyOf(type) }
}

/** Who may create folders of the type, besides those who contribute to the folder that holds it. */
export function policyOf(path_to_type: ContentPath): SchemaItem['$can_be_created_by'] {
  try {
    return parseAndCheckSchema({ relative_path: path_to_type })?.$can_be_created_by
  } catch {
    return undefined
  }
}

/**
 * A folder with a damaged record names nobody: whoever administers the place around it may remove it. One around the place
 * that is asked about might have been private.
 */
const readEvenDamaged: typeof readStored = (path_to_folder) =>
  readStored(path_to_folder).catch((error) => {
    if (codeOf(error) !== 'record_is_damaged') throw error
    return { $path: path_to_folder }
  })

async function readStored(path_to_folder: ContentPath): Promise<FolderRecord> {
  return { ...(await readFolderMeta(path_to_folder)), $path: path_to_folder }
}
