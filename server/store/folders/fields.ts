import { CodedError } from '#common/errors.ts'
import { joinPath, lastSegment, ROOT } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { giveWay } from '../disk/slices.ts'
import { storedLength } from '../meta-file.ts'
import { cache } from '../records/memory.ts'
import { checkFieldUniqueness, uniqueFieldsIn, validateMeta } from '../records/fields.ts'
import { binName, schemaItemOf } from '../schema.ts'
import { getFolderSlugs, readFolderMeta } from './read.ts'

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
  // first, since an endless name would be compared with all others
  const valid = validateMeta({ fields, new_meta: meta, context })
  if (!setsUniqueField(path_to_type, valid)) return valid
  const siblings_folders = await getSiblings(path_to_type, path_to_folder)
  return checkFieldUniqueness({ fields, meta: valid, siblings_folders, handle_duplicates })
}

/** In bytes. Every look at a list carries the records of all that is in it. */
const longest_in_list = 20_000

/** A caption may hold a long interview. */
const longest_file = 200_000

/** The same of what is made in a project, whose lists grow while people work. The longest animation takes half of it. */
export const longest_made = 500_000

/** As long as a title, a date or a status may be. */
const short_field = 1000

/** Pages draw all of these: a shared story or a poster with ten thousand would stop whoever opens it for half a minute. */
const drawn_lists = ['pages', 'source_medias']
const most_drawn = 1000
const countIn = (list: unknown) => (Array.isArray(list) ? list.length : 0)

/**
 * Refuses a change that makes a record of a type's folder, or of a folder's file, longer than that. In longer ones of
 * earlier times, short fields still change. Whatever somebody does in a folder, its record is read to know their rights.
 */
export function demandShortRecord(path_to_list: ContentPath, meta: Fields, stored: Fields = {}) {
  const longer = drawn_lists.find((name) => countIn(meta[name]) > Math.max(most_drawn, countIn(stored[name])))
  if (longer) throw new CodedError('record_too_long', `${longer} may hold ${most_drawn} entries`)
  const depth = path_to_list.split('/').length
  const is_in_list = depth % 2 === 1 && path_to_list !== ROOT
  // a whole class draws on one file
  if (depth > 4 && !is_in_list) return
  const longest = !is_in_list ? longest_file : depth > 4 ? longest_made : longest_in_list
  if (storedLength(meta) <= longest) return
  const hasGrown = (name: string) =>
    storedLength(meta[name]) > Math.max(short_field, storedLength(stored[name]))
  if (Object.keys(meta).some(hasGrown))
    throw new CodedError('record_too_long', `A record in ${path_to_list} may hold ${longest} bytes`)
}

/** Only accounts are made by anybody. */
export const isOpenToVisitors = (path_to_type: ContentPath) =>
  schemaItemOf(path_to_type).$can_be_created_by === 'everyone'

/** Folders go to folders of their own kind: a project in its own publications would hold itself. */
export function demandSameKind(path_to_type: ContentPath, path_to_destination_type: ContentPath) {
  const is_in_bin = path_to_destination_type.split('/').includes(binName())
  if (is_in_bin || lastSegment(path_to_destination_type) !== lastSegment(path_to_type))
    throw new CodedError('invalid_path', 'Folders are copied and moved between folders of one kind')
}

/**
 * What must differ among the folders of a type. Only stored fields are read: a change of a title must not make the covers of
 * a whole space. Twenty take a few milliseconds; on a busy server, to give way before each would take many seconds.
 */
async function getSiblings(path_to_type: ContentPath, path_to_folder?: ContentPath): Promise<Fields[]> {
  const { fields } = schemaItemOf(path_to_type)
  const siblings: Fields[] = []
  let read = 0
  for (const folder_slug of await getFolderSlugs(path_to_type)) {
    const path = joinPath(path_to_type, folder_slug)
    if (path === path_to_folder) continue
    const known = cache.kept<Fields>(path)
    if (!known && read++ % 20 === 0) await giveWay()
    const meta = known ?? (await readFolderMeta(path).catch((): Fields => ({})))
    const names = uniqueFieldsIn({ fields, meta })
    // a piece of a text keeps all of it in memory, and some records hold megabytes
    siblings.push(JSON.parse(JSON.stringify(Object.fromEntries(names.map((name) => [name, meta[name]])))))
  }
  return siblings
}
