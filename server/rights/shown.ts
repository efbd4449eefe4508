import { personal_fields } from '#common/notices.ts'
import { isWithin, parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath, Fields, FileRecord } from '#common/records.ts'
import { giveWay } from '../store/disk/slices.ts'
import type { HistoryEntry } from '../store/history.ts'
import { may } from './allow.ts'

/** What people keep in the files of their account for themselves alone. */
export const own_fields = ['chat_read_indexes']

/**
 * Files have the same names in a remix: by its address, everybody would read what is written there, also once its place has
 * closed. Whoever may change a project could name themselves among its people, so they don't read it either.
 */
const remix_fields = ['$is_remix_of', '$list_of_remixes']

export const hidden_fields = [...personal_fields, ...own_fields, ...remix_fields]

/** Where a record, or a notice of its change, holds others. */
const holders = ['$files', '$preview', 'source_medias', '_media', '_map_base_media', 'meta', 'changed_data']

export interface Reader {
  person?: ContentPath
  is_instance_admin?: boolean
}

const isOwn = ({ person }: Reader, path: ContentPath) => person !== undefined && isWithin(path, person)

/** Whether somebody reads of a folder's past what only instance admins and its own person may. */
export const readsWholeHistory = (reader: Reader, path_to_folder: ContentPath): boolean =>
  reader.is_instance_admin === true || isOwn(reader, path_to_folder)

/**
 * Whatever leaves the server passes here: a record, or a list of them, as somebody may read it, and the same one when
 * nothing in it is hidden from them. Without a person, it is what everybody may read.
 */
export function visibleTo<Value>(reader: Reader, value: Value): Value {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) {
    const seen = value.map((item) => visibleTo(reader, item))
    return seen.some((item, place) => item !== value[place]) ? (seen as Value) : value
  }
  const record = value as Fields
  const hidden = isOwn(reader, String(record.$path))
    ? []
    : reader.is_instance_admin
      ? own_fields
      : hidden_fields
  let seen = hidden === hidden_fields ? forAll(record) : withoutAny(record, hidden)
  for (const name of holders) {
    const held = visibleTo(reader, record[name])
    if (held !== record[name]) seen = { ...seen, [name]: held }
  }
  return seen as Value
}

const withoutAny = (record: Fields, hidden: string[]) =>
  hidden.some((name) => name in record) ? without(record, hidden) : record

/** Everybody asks for the list of all people: for a record that is kept, it is the same one each time, and so its JSON. */
const for_all = new WeakMap<Fields, Fields>()

function forAll(record: Fields): Fields {
  // a notice of a change has no path, and tells of the remix that was just made
  const hidden = '$path' in record ? hidden_fields : [...personal_fields, ...own_fields]
  const seen = for_all.get(record) ?? withoutAny(record, hidden)
  for_all.set(record, seen)
  return seen
}

export const readerOf = async (person: ContentPath | undefined): Promise<Reader> => ({
  person,
  is_instance_admin: await may('admin', { path_to_folder: ROOT, person }),
})

/** The records as this person may read them. */
export async function shownTo<Record extends Fields>(
  person: ContentPath | undefined,
  records: Record[],
): Promise<Record[]> {
  await giveWay()
  const seen = visibleTo({ person }, records)
  return seen === records ? records : visibleTo(await readerOf(person), records)
}

/**
 * In these, a folder names what it holds. No list shows them, and everybody gets lists: whoever knows such a name could open the
 * files and publications of a private folder.
 */
const names_inside = [
  ...['projects_pinned', 'publications_pinned', 'downloadable_files', 'todolists_order', 'notes_list'],
  ...['$preview', 'images_list', 'modules_list', 'sections_list', 'layers_list', 'views_list'],
]

/** Of a kept record it is the same one each time, and so its JSON. */
const listed = new WeakMap<Fields, Fields>()

/** A folder's fields for everybody who reads the list that it is in. */
export function asListed<Record extends Fields>(fields: Record): Record {
  const seen = listed.get(fields) ?? withoutAny(fields, names_inside)
  listed.set(fields, seen)
  return seen as Record
}

/** A notice for those who are in a room: that of a list is named like the list. */
export function asHeard(room: string, notice: Fields): Fields {
  if (room.split('/').length % 2 === 0) return notice
  const records = ['meta', 'changed_data'].filter((name) => name in notice)
  return { ...notice, ...Object.fromEntries(records.map((name) => [name, asListed(notice[name] as Fields)])) }
}

/** What somebody has made, at its place as they know it, if its folder went meanwhile to where they have no right. */
export const asKnown = (
  file: Readonly<FileRecord>,
  path_to_meta: ContentPath,
  admit: (path_to_folder: ContentPath) => Promise<void>,
): Promise<Readonly<FileRecord>> =>
  admit(parentPath(file.$path)).then(
    () => file,
    () => ({ ...file, $path: path_to_meta }),
  )

/** The entry of a history as those may read it who only look after the folder. */
export function withoutPersonal(entry: HistoryEntry): HistoryEntry {
  if (entry.event === 'created') return { ...entry, fields: visibleTo({}, entry.fields) }
  return personal_fields.includes(entry.field) ? { ...entry, value: null } : entry
}

export function without<Record extends Fields>(record: Record, names: string[]): Record {
  return Object.fromEntries(Object.entries(record).filter(([name]) => !names.includes(name))) as Record
}
