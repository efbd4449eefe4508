import { CodedError } from '#common/errors.ts'
import { joinPath, ROOT } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { sideBySide } from '../disk/slices.ts'
import { cache } from '../records/cache.ts'
import { checkFieldUniqueness, uniqueFieldsIn, validateMeta } from '../records/fields.ts'
import { schemaItemOf } from '../schema.ts'
import { getFolderSlugs, readFolderMeta } from './read.ts'
import { ACCOUNTS } from './slugs.ts'

/** Tells whether a write has to wait for its type's turn. */
export const setsUniqueField = (path_to_type: ContentPath, meta: Fields) =>
  path_to_type !== ROOT && uniqueFieldsIn({ fields: schemaItemOf(path_to_type).fields, meta }).length > 0

/** The fields that a folder of the type may store, with unique ones unlike those of its siblings. */
export async function cleanFields({
  meta,
  path_to_type,
  path_to_folder,
  context,
  handle_duplicates,
}: {
  meta: Fields
  path_to_type: ContentPath
  path_to_folder?: ContentPath
  context?: 'creation' | 'update'
  handle_duplicates?: 'throw' | 'correct'
}): Promise<Fields> {
  if (Object.keys(meta).length === 0) return {}
  const { fields } = schemaItemOf(path_to_type)
  let new_meta = meta
  if (setsUniqueField(path_to_type, meta)) {
    const siblings_folders = await getSiblings(path_to_type, path_to_folder)
    new_meta = checkFieldUniqueness({ fields, meta, siblings_folders, handle_duplicates })
  }
  return validateMeta({ fields, new_meta, context })
}

/** Every look at the login page carries the records of all accounts. */
const longest_account = 200_000

/** Refuses a change that makes the record of an account longer than that. */
export function demandShortAccount(path_to_type: ContentPath, meta: Fields, stored: Fields = {}) {
  if (path_to_type !== ACCOUNTS) return
  const { length } = JSON.stringify(meta)
  if (length > longest_account && length > JSON.stringify(stored).length)
    throw new CodedError('record_too_long', 'The record of an account may hold 200 kB')
}

/** Reads stored fields only: a change of a title must not make the covers of a whole space. */
async function getSiblings(path_to_type: ContentPath, path_to_folder?: ContentPath): Promise<Fields[]> {
  const paths = (await getFolderSlugs(path_to_type)).map((folder_slug) => joinPath(path_to_type, folder_slug))
  return sideBySide(
    paths.filter((path) => path !== path_to_folder),
    async (path) => cache.get<Fields>({ key: path }) ?? readFolderMeta(path).catch(() => ({})),
  )
}
