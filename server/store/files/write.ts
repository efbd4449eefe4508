import { stat } from 'node:fs/promises'
import { CodedError } from '#common/errors.ts'
import { changedList, type ListChange } from '#common/list-changes.ts'
import { parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath, Fields, FileRecord } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { notices } from '../../notices.ts'
import { runtime } from '../../runtime.ts'
import { writeWhole } from '../disk/aside.ts'
import { isRemoved } from '../disk/removed.ts'
import { readSmallText } from '../disk/slices.ts'
import { heardNow } from '../folders/departures.ts'
import { demandShortRecord } from '../folders/fields.ts'
import { changeInPlace, followFolders } from '../folders/follow.ts'
import { demandFew, signsAt, signsIn, storeContent, writtenOut } from '../meta-file.ts'
import { getPathToMedia, getPathToMeta } from '../paths.ts'
import { changedFields, demandKnown, protectPassword, validateMeta } from '../records/fields.ts'
import { forgetFile } from '../records/forget.ts'
import { typeByExtension } from '../records/media-types.ts'
import { isForPeople, schemaItemOf } from '../schema.ts'
import { archiveVersion } from './archives.ts'
import { getFile, getFileNow, readFileMeta } from './read.ts'
import { LONGEST_CONTENT } from './texts.ts'

interface Change {
  path_to_meta: ContentPath
  data?: Fields
  /** Marks of the fields from which the change was made. */
  known?: string
  /** Whether the text is that of all who write it now. */
  is_shared?: boolean
  /** Refuses the change in the moment when it is written. */
  admit?: (path_to_folder: ContentPath) => Promise<void>
}

/**
 * Saves the given fields and answers with those that changed. `$content` replaces the text of the file's media;
 * `$media_filename` makes the record show another media of its folder.
 */
export async function updateFile(change: Change): Promise<Fields> {
  const { path_to_meta } = change
  const data = await protectPassword(change.data ?? {})
  // a folder that moves takes along what was saved; what comes later fails here, and its sender follows
  const changed = await changeInPlace(path_to_meta, async () => {
    // who changes the title of a long map without a pause, with thirty accounts, keeps no class from drawing on it
    await storeDrawings(path_to_meta)
    return changeFile({ ...change, data })
  })
  const answer: Fields = data.$media_filename ? await getFile({ path_to_meta }) : changed
  return data.$content === undefined ? answer : { ...answer, $content: data.$content }
}

/** The same in the file's turn, where its folder can't move at the moment, and with a password in its stored form. */
export async function changeFile({
  path_to_meta,
  data = {},
  known,
  is_shared,
  admit,
}: Change): Promise<Fields> {
  dev.logfunction({ path_to_meta, data })
  const { $content, $media_filename, ...fields } = data
  const path_to_folder = parentPath(path_to_meta)

  await demandKnown(known, () => getFileNow({ path_to_meta }))
  const stored = await readFileMeta(path_to_meta)
  const meta: FileRecord = { ...stored, ...cleanFileFields(path_to_meta, fields) }
  demandShortRecord(path_to_folder, meta, stored)
  // beside the place's own files may lie passwords: a second version of its settings, as a sync program leaves it
  if ($media_filename && path_to_folder !== ROOT) await showMedia(meta, path_to_folder, $media_filename)
  await saveFileMeta(path_to_meta, meta, async () => {
    await admit?.(path_to_folder)
    if ($content === undefined) return
    if (is_shared) notices.emit('textComes', path_to_meta, String($content))
    await updateTextContent({ path_to_folder, meta, $content })
  })
  return changedFields(stored, meta)
}

/** Writes the fields of a file with the present time; to be called in the file's turn. */
export async function saveFileMeta(
  path_to_meta: ContentPath,
  meta: FileRecord,
  first?: () => Promise<unknown>,
): Promise<void> {
  meta.$date_modified = new Date()
  // on a full disk, there may just have been room for the text that came with it
  await storeContent({ full_path: getPathToMeta(path_to_meta), meta, first }).finally(() =>
    forgetFile(path_to_meta),
  )
}

/** Folder types that declare no fields for their files take them as they come. */
function cleanFileFields(path_to_meta: ContentPath, new_meta: Fields): Fields {
  const { fields } = schemaItemOf(path_to_meta).$files ?? {}
  if (fields) return validateMeta({ fields, new_meta, context: 'update' })
  return Object.fromEntries(Object.entries(new_meta).filter(([name]) => isForPeople(name)))
}

async function showMedia(meta: FileRecord, path_to_folder: ContentPath, $media_filename: unknown) {
  const full_path = getPathToMedia(path_to_folder, $media_filename)
  // whatever folder a file shows would go with it
  if (!(await stat(full_path)).isFile()) throw new CodedError('ENOENT', 'This is no media')
  if (isRemoved(full_path)) throw new CodedError('ENOENT', 'This media was removed')
  const type = typeByExtension($media_filename as string)
  // A link stays a link, and a table a table, as long as another text stands for it.
  if (type !== typeByExtension(meta.$media_filename ?? '')) meta.$type = type
  meta.$media_filename = $media_filename as string
}

async function updateTextContent({
  path_to_folder,
  meta,
  $content,
}: {
  path_to_folder: ContentPath
  meta: FileRecord
  $content: unknown
}) {
  if (typeof $content !== 'string') throw new Error('Content (text) is not a string')
  const { $media_filename: media_filename } = meta
  if (!media_filename) throw new Error('This file has no text')
  const full_path = getPathToMedia(path_to_folder, media_filename)
  // a film read as a text would take all the memory
  if (typeByExtension(media_filename) !== 'text') throw new Error('This media is no text')
  if ((await stat(full_path)).size > LONGEST_CONTENT) throw new Error('This text is too long to be edited')
  if ((await readSmallText(full_path)) === $content) return
  // nobody reads those of the place's own files, which could lie where the server notes how folders move
  if (runtime.settings.versioning === true && path_to_folder !== ROOT)
    await archiveVersion({ path_to_folder, media_filename })
  await writeWhole(full_path, $content)
}

interface Wish extends ListChange, Pick<Change, 'admit'>, PromiseWithResolvers<Fields> {
  /** What is written together: all that comes for the same list. */
  list: string
  /** What it adds to the record's text. */
  signs: number[]
}

const isPlain = (value: unknown): boolean =>
  Array.isArray(value) ? value.every(isPlain) : typeof value !== 'object' || value === null

/** What waits for its turn. */
const waiting = new Set<Wish>()

const listOf = (path_to_meta: ContentPath) => JSON.stringify([path_to_meta, heardNow()])

/**
 * Changes entries of a file's list. A long one takes its time to be written, and a whole class may draw on one map: so the
 * first whose turn comes writes what all others have brought until then.
 */
export async function changeList(change: Omit<Change, 'data'> & ListChange): Promise<Fields> {
  const { path_to_meta, field } = change
  // in lists of names, each would become a record
  if (field !== 'map_geom_features' || !schemaItemOf(path_to_meta).$files?.fields?.[field])
    throw new CodedError('field_not_in_schema', `${field} is no list of drawings`)
  // a few kilobytes of them would make megabytes, and everybody who draws here would wait while they are written out
  if (change.changes.some(([, fields]) => !Object.values(fields ?? {}).every(isPlain)))
    throw new CodedError('field_not_in_schema', 'A drawing holds no records')
  const { demandThere } = followFolders()
  // nobody waits for what can't be stored by itself
  const text = await writtenOut({ [field]: change.changes.map(([, fields]) => fields) })
  demandThere(path_to_meta)
  const list = listOf(path_to_meta)
  // an empty line parts it from the drawing before
  const own: Wish = { ...change, list, signs: signsIn(`\n${text}`), ...Promise.withResolvers<Fields>() }
  waiting.add(own)
  const store = async () => {
    // somebody else's turn may have brought it along
    if (waiting.has(own)) await storeDrawings(path_to_meta, list)
  }
  changeInPlace(path_to_meta, store).catch((error) => {
    waiting.delete(own)
    own.reject(error)
  })
  return own.promise
}

/** Stores what everybody has drawn on a file until now; to be called in its turn. */
async function storeDrawings(path_to_meta: ContentPath, list = listOf(path_to_meta)) {
  const isHere = (one: Wish) => one.list === list
  if (![...waiting].some(isHere)) return
  const stored = await readFileMeta(path_to_meta)
  const together = [...waiting].filter(isHere)
  for (const one of together) waiting.delete(one)
  await storeTogether(path_to_meta, stored, together)
}

async function storeTogether(path_to_meta: ContentPath, stored: FileRecord, together: Wish[]): Promise<void> {
  const path_to_folder = parentPath(path_to_meta)
  const field = 'map_geom_features'
  try {
    const changes = together.flatMap(({ changes }) => changes)
    const meta = { ...stored, [field]: changedList((stored as Fields)[field], changes) }
    demandShortRecord(path_to_folder, meta, stored)
    await saveFileMeta(path_to_meta, meta, async () => {
      for (const { admit } of together) await admit?.(path_to_folder)
    })
    const changed_data = { $date_modified: meta.$date_modified }
    // told in the same turn, since a later change may be of the same entry
    notices.emit('fileUpdated', path_to_folder, {
      path_to_folder,
      path_to_meta,
      changed_data,
      changed_list: { field, changes },
    })
    for (const { resolve } of together) resolve(changed_data)
  } catch (error) {
    // to try hundreds one by one would take minutes
    const others = await thoseWithRoom(path_to_meta, together).catch(() => together)
    if (others.length > 0 && others.length < together.length)
      return storeTogether(path_to_meta, stored, others)
    for (const { reject } of together) reject(error)
  }
}

/** Refuses whoever may no longer draw here, or finds no room. */
async function thoseWithRoom(path_to_meta: ContentPath, together: Wish[]) {
  let taken = await signsAt(getPathToMeta(path_to_meta))
  const others: Wish[] = []
  for (const one of together) {
    const sum = taken.map((count, kind) => count + one.signs[kind]!)
    try {
      await one.admit?.(parentPath(path_to_meta))
      if (one.changes.some(([, fields]) => fields)) demandFew(sum)
      taken = sum
      others.push(one)
    } catch (error) {
      one.reject(error)
    }
  }
  return others
}
