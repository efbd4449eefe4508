import { isChat } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { without } from '../../rights/shown.ts'

/** What the server itself sets on a file that somebody adds to the folder. */
export const signed = (path_to_folder: ContentPath, person: ContentPath | undefined): Fields =>
  isChat(path_to_folder) ? { $authors: person ? [person] : [] } : {}

/** What a change of a message may not touch: its author, and the text of another message. */
export const unsigned = <Data extends Fields>(path_to_folder: ContentPath, data: Data): Data =>
  isChat(path_to_folder) ? without(data, ['$authors', '$media_filename']) : data
