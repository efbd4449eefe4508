import { isChat, parentPath } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { readFileMeta } from '../store/files/read.ts'
import { admits, may, mayOpen } from './allow.ts'
import type { Caller } from './credentials.ts'
import { Refusal } from './refusal.ts'

/** Lets only its author and the administrators of the topic change a message. */
export async function demandOwnMessage(path_to_meta: ContentPath, person: ContentPath | undefined) {
  const path_to_folder = parentPath(path_to_meta)
  if (!isChat(path_to_folder)) return
  const { $authors } = await readFileMeta(path_to_meta)
  if (person && Array.isArray($authors) && $authors.includes(person)) return
  if (!(await may('admin', { path_to_folder, person })))
    throw new Refusal(403, 'not_allowed', `not allowed to change message ${path_to_meta}`)
}

/** `admits` for a change or a removal of a file. */
export const admitsChange =
  (path_to_meta: ContentPath, caller: Caller) => async (path_to_folder: ContentPath) => {
    await demandOwnMessage(path_to_meta, caller.person)
    // last, since a long message is read in its turn
    await admits('contribute', caller)(path_to_folder)
  }

/** A message is named after its moment, so whoever guesses must meet the same door as in the list. */
export async function demandOpenTopic(path_to_folder: ContentPath, person: ContentPath | undefined) {
  if (isChat(path_to_folder) && !(await mayOpen({ path_to_folder, person })))
    throw new Refusal(401, 'folder_private', `not allowed to read messages of ${path_to_folder}`)
}
