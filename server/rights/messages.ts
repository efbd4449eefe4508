import { parentPath } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { readFileMeta } from '../store/files/read.ts'
import { may } from './allow.ts'
import { Refusal } from './refusal.ts'

/** The files of a chat are messages: nobody writes in the name of somebody else. */
export const isChat = (path_to_folder: ContentPath) => parentPath(path_to_folder) === 'chats'

/** Lets only its author and the administrators of the topic change a message. */
export async function demandOwnMessage(path_to_meta: ContentPath, person: ContentPath | undefined) {
  const path_to_folder = parentPath(path_to_meta)
  if (!isChat(path_to_folder)) return
  const { $authors } = await readFileMeta(path_to_meta)
  if (person && Array.isArray($authors) && $authors.includes(person)) return
  if (!(await may('admin', { path_to_folder, person })))
    throw new Refusal(403, 'not_allowed', `not allowed to change message ${path_to_meta}`)
}
