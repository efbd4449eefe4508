import { folderLine, parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath, FolderRecord } from '#common/records.ts'
import { canOpen, whyAdmin, whyContribute, whyCreate, type Standing } from '#common/rights.ts'
import type { SchemaItem } from '#common/schema.ts'
import { dev } from '../log/dev-log.ts'
import { readFolderMeta } from '../store/folders/read.ts'
import { parseAndCheckSchema } from '../store/schema.ts'
import type { Caller, Credentials } from './credentials.ts'
import { Refusal } from './refusal.ts'
import { sameSecret } from './secrets.ts'

const tests = { admin: whyAdmin, contribute: whyContribute, create: whyCreate }
export type Right = keyof typeof tests

/** Where somebody wants to do something: a folder, or the type in it that the request is about. */
export interface Where {
  path_to_folder: ContentPath
  path_to_type?: ContentPath
  person: ContentPath | undefined
}

export async function may(right: Right, where: Where): Promise<boolean> {
  const reason = tests[right](await standingOf(where))
  if (reason) dev.log(reason)
  return reason !== false
}

export async function mayOpen(where: Where): Promise<boolean> {
  return canOpen(await standingOf(where))
}

/** Reads what is stored and nothing else: a check must not make the thumbnails of a folder nobody has opened yet. */
async function standingOf({ path_to_folder, path_to_type, person }: Where): Promise<Standing> {
  const [instance, line] = await Promise.all([
    readStored(ROOT),
    path_to_folder === ROOT ? undefined : Promise.all(folderLine(path_to_folder).map(readStored)),
  ])
  const type = path_to_type ?? parentPath(path_to_folder)
  return { instance, line: line ?? [instance], person, policy: policyOf(type) }
}

function policyOf(path_to_type: ContentPath): SchemaItem['$can_be_created_by'] {
  try {
    return parseAndCheckSchema({ relative_path: path_to_type })?.$can_be_created_by
  } catch {
    return undefined
  }
}

async function readStored(path_to_folder: ContentPath): Promise<FolderRecord> {
  return { ...(await readFolderMeta(path_to_folder)), $path: path_to_folder }
}

/** Fails with the reason when the instance has a password and the caller hasn't given it. */
export async function demandInstancePassword(caller: Caller) {
  const { general_password } = await readStored(ROOT)
  if (typeof general_password !== 'string' || !general_password) return
  if (caller.header === 'absent')
    throw new Refusal(
      401,
      'no_headers_with_general_password_submitted',
      'Headers and general password missing',
    )
  if (caller.header === 'unreadable') throw new Refusal(401, 'invalid_authorization_header')
  if (!caller.general_password)
    throw new Refusal(401, 'no_general_password_submitted', 'General password missing')
  if (!sameSecret(caller.general_password, general_password))
    throw new Refusal(401, 'submitted_general_password_is_wrong', 'Submitted general password is wrong')
}

export async function hasGeneralPassword(): Promise<boolean> {
  return Boolean((await readStored(ROOT)).general_password)
}

export async function hasInstancePassword(credentials: Credentials): Promise<boolean> {
  try {
    await demandInstancePassword({ header: 'read', ...credentials })
    return true
  } catch (error) {
    if (error instanceof Refusal) return false
    throw error
  }
}

/** New accounts of an instance with a signup password need it, however they come about. */
export async function demandSignupPassword(submitted: unknown) {
  const { signup_password } = await readStored(ROOT)
  if (typeof signup_password !== 'string' || !signup_password) return
  if (typeof submitted !== 'string' || !sameSecret(submitted, signup_password))
    throw new Refusal(403, 'not_allowed', 'Signup password missing or wrong')
}

export const makesAccounts = (path_to_type: ContentPath) => policyOf(path_to_type) === 'everyone'
