import { parentPath } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { may } from '../rights/allow.ts'
import { Refusal } from '../rights/refusal.ts'
import { readFileMeta } from '../store/files/read.ts'
import { without } from './shown.ts'

/** The files of a chat are messages: nobody writes in the name of somebody else. */
const isChat = (path_to_folder: ContentPath) => parentPath(path_to_folder) === 'chats'

/** What the server itself sets on a file that somebody adds to the folder. */
export const signed = (path_to_folder: ContentPath, person: ContentPath | undefined): Fields =>
  isChat(path_to_folder) ? { $authors: person ? [person] : [] } : {}

/** What a change of a message may not touch: its author, and the text of another message. */
export const unsigned = <Data extends Fields>(path_to_folder: ContentPath, data: Data): Data =>
  isChat(path_to_folder) ? without(data, ['$authors', '$media_filename']) : data

/** Lets only its author and the administrators of the topic change a message. */
export async function demandOwnMessage(path_to_meta: ContentPath, person: ContentPath | undefined) {
  const path_to_folder = parentPath(path_to_meta)
  if (!isChat(path_to_folder)) return
  const { $authors } = await readFileMeta(path_to_meta)
  if (person && Array.isArray($authors) && $authors.includes(person)) return
  if (!(await may('admin', { path_to_folder, person })))
    throw new Refusal(403, 'not_allowed', `not allowed to change message ${path_to_meta}`)
}
