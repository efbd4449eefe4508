import { stat } from 'node:fs/promises'
import { CodedError } from '#common/errors.ts'
import { parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath, Fields, FileRecord } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { notices } from '../../notices.ts'
import { runtime } from '../../runtime.ts'
import { writeWhole } from '../disk/aside.ts'
import { isRemoved } from '../disk/removed.ts'
import { readSmallText } from '../disk/slices.ts'
import { demandShortRecord } from '../folders/fields.ts'
import { changeInPlace } from '../folders/follow.ts'
import { storeContent } from '../meta-file.ts'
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
  const changed = await changeInPlace(path_to_meta, () => changeFile({ ...change, data }))
  const answer: Fields = data.$media_filename ? await getFile({ path_to_meta }) : changed
  return data.$content === undefined ? answer : { ...answer, $content: data.$content }
}

/** The same in the file's turn, where its folder can't move at the moment, and with a password in its stored form. */
async function changeFile({ path_to_meta, data = {}, known, is_shared, admit }: Change): Promise<Fields> {
  dev.logfunction({ path_to_meta, data })
  const { $content, $media_filename, ...fields } = data
  const path_to_folder = parentPath(path_to_meta)

  // thousands may wait of somebody who was thrown out: a long record is read for none of them
  await admit?.(path_to_folder)
  const stored = await readFileMeta(path_to_meta)
  // after that has had its turn, since to compare a long record takes as long
  await demandKnown(known, () => getFileNow({ path_to_meta, stored }))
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
export function cleanFileFields(path_to_meta: ContentPath, new_meta: Fields): Fields {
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
  const { $media_filename: media_filename = '' } = meta
  const text = textFor(media_filename, $content)
  const full_path = getPathToMedia(path_to_folder, media_filename)
  if ((await stat(full_path)).size > LONGEST_CONTENT) throw new Error('This text is too long to be edited')
  if ((await readSmallText(full_path)) === text) return
  // nobody reads those of the place's own files, which could lie where the server notes how folders move
  if (runtime.settings.versioning === true && path_to_folder !== ROOT)
    await archiveVersion({ path_to_folder, media_filename })
  await writeWhole(full_path, text)
}

/** What a media is to hold from now on. */
export function textFor(media_filename = '', $content: unknown): string {
  if (typeof $content !== 'string') throw new Error('Content (text) is not a string')
  // a film read as a text would take all the memory
  if (typeByExtension(media_filename) !== 'text') throw new Error('This file has no text')
  return $content
}
