import { isChat, parentPath } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { removed_message } from '#common/rights.ts'
import { readFileMeta } from '../store/files/read.ts'
import { admits, may, mayOpen } from './allow.ts'
import type { Caller } from './credentials.ts'
import { Refusal } from './refusal.ts'

/**
 * Lets only its author write a message: anybody may make a topic, and would speak for all who answer there. Its administrators
 * take messages away.
 */
export async function demandOwnMessage(
  path_to_meta: ContentPath,
  person: ContentPath | undefined,
  { writes }: { writes: boolean },
) {
  const path_to_folder = parentPath(path_to_meta)
  if (!isChat(path_to_folder)) return
  const { $authors } = await readFileMeta(path_to_meta)
  if (person && Array.isArray($authors) && $authors.includes(person)) return
  if (writes || !(await may('admin', { path_to_folder, person })))
    throw new Refusal(403, 'not_allowed', `not allowed to change message ${path_to_meta}`)
}

/** `admits` for new fields of a file, or for its removal. */
export const admitsChange =
  (path_to_meta: ContentPath, caller: Caller, fields: Fields = {}) =>
  async (path_to_folder: ContentPath) => {
    await admits('contribute', caller)(path_to_folder)
    const takesAway = ([name, value]: [string, unknown]) => name === '$content' && value === removed_message
    const writes = !Object.entries(fields).every(takesAway)
    await demandOwnMessage(path_to_meta, caller.person, { writes })
  }

/** A message is named after its moment, so whoever guesses must meet the same door as in the list. */
export async function demandOpenTopic(path_to_folder: ContentPath, person: ContentPath | undefined) {
  if (isChat(path_to_folder) && !(await mayOpen({ path_to_folder, person })))
    throw new Refusal(401, 'folder_private', `not allowed to read messages of ${path_to_folder}`)
}
