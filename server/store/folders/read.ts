import { existsSync, statSync } from 'node:fs'
import { CodedError, codeOf, type ErrorCode } from '#common/errors.ts'
import { isWithin, joinPath, parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath, Cover, Fields, FileRecord, FolderRecord } from '#common/records.ts'
import type { SchemaItem } from '#common/schema.ts'
import { inBackground } from '../../log/background.ts'
import { dev } from '../../log/dev-log.ts'
import { notices } from '../../notices.ts'
import { entriesOf } from '../disk/entries.ts'
import { getFolderSize } from '../disk/folder-size.ts'
import { placeForLong } from '../disk/long-texts.ts'
import { isOutOfReach, reading } from '../disk/out-of-reach.ts'
import { workForOthers } from '../disk/queues.ts'
import { isArriving } from '../disk/removed.ts'
import { giveWay, sideBySide } from '../disk/slices.ts'
import { latePictures, picturesNow } from '../files/late-pictures.ts'
import { getRecord, getRecords, roomOfAnswer } from '../files/read.ts'
import { addTexts } from '../files/texts.ts'
import { mediaMaker } from '../media-maker.ts'
import { FOLDER_META, readMetaAt } from '../meta-file.ts'
import {
  fileOfFolder,
  folderOfType,
  getPathToFolder,
  getPathToMeta,
  getPathToType,
  getPathToUserContent,
  isFolderSlug,
} from '../paths.ts'
import { cache, textOf } from '../records/memory.ts'
import { bearable, maskPassword } from '../records/fields.ts'
import { folderKey, forgetFolder } from '../records/forget.ts'
import { parseAndCheckSchema, schemaItemOf } from '../schema.ts'

export const COVER_FILENAME = 'meta_cover.jpeg'

/** For those who change nothing in it: copies of a long record, for hundreds who ask at once, would fill the memory. */
export async function getFolder({
  path_to_folder,
  detailed = false,
  stored,
}: {
  path_to_folder: ContentPath
  detailed?: boolean
  /** Whoever has read this waits for no other turn. */
  stored?: FolderRecord
}): Promise<Readonly<FolderRecord>> {
  dev.logfunction({ path_to_folder, detailed })
  const path = path_to_folder || ROOT
  const folder = await cache.look(folderAt(path, stored))
  return detailed ? { ...folder, $infos: { size: await getFolderSize(path) } } : folder
}

const folderAt = (path: ContentPath, stored?: FolderRecord) => ({
  key: folderKey(path),
  fromDisk: () => readFolderRecord(path, stored),
})

/** In characters: thirty tablets behind one line load it in 5 seconds. A year of a class's projects is below. */
const longest_list = 1_000_000

/**
 * The folders of a type in the order of their directory, for those who change nothing in them; of one that can't be read, the
 * reason. A whole class opens its spaces and projects at once, and publications may hold megabytes each: so of those that are
 * longer than a fiftieth of the room that is left, the list holds only what it needs.
 */
export function lookAtFolders(
  path_to_type: ContentPath,
  person?: ContentPath,
): Promise<Readonly<FolderRecord>[]> {
  let left = isWithin(path_to_type, 'spaces') ? longest_list : Infinity
  return eachFolder(path_to_type, async (path) => {
    const folder = await cache.look(folderAt(path))
    const shown = textOf(folder).length > left / 50 ? inShort(folder, person) : folder
    left -= textOf(shown).length
    return shown
  })
}

/** Of people, it names only `person`, whose page finds out by that what they may do. */
function inShort(folder: Readonly<FolderRecord>, person?: ContentPath): FolderRecord {
  const short = in_short.get(folder) ?? shorten(folder)
  in_short.set(folder, short)
  const own = ['$admins', '$contributors'].filter(
    (name) => Array.isArray(folder[name]) && folder[name].includes(person),
  )
  return own.length ? { ...short, ...Object.fromEntries(own.map((name) => [name, [person]])) } : short
}

/** What each is to those whom it doesn't name. */
const in_short = new WeakMap<object, FolderRecord>()

/** By cards, orders and filters, and by the rights of whoever looks. */
const needed_in_lists = [
  '$status',
  '$admins',
  '$contributors',
  'title',
  'template',
  'type',
  '$date_created',
  '$date_modified',
  'page_width',
  'page_height',
  'layout_mode',
  '$location',
  'event_linked_slug',
  'target_audience',
  'disciplines',
  'level',
  'keywords',
  'machines',
  'materials',
]
/** In characters, for all of these together: one pupil makes thousands of projects in an hour. */
const longest_in_short = 400

function shorten(folder: Readonly<FolderRecord>): FolderRecord {
  const { $path, $cover } = folder
  const short: FolderRecord = { $path, $cover }
  let left = longest_in_short
  for (const name of needed_in_lists) {
    const names_people = name.startsWith('$') && Array.isArray(folder[name])
    const value: unknown = names_people ? [] : folder[name]
    const { length } = JSON.stringify([value])
    if (length > left) continue
    short[name] = value
    left -= length
  }
  // a piece of a text keeps all of it in memory
  return JSON.parse(JSON.stringify(short))
}

async function eachFolder<Folder extends Readonly<FolderRecord>>(
  path_to_type: ContentPath,
  read: (path: ContentPath) => Promise<Folder>,
) {
  const slugs = await getFolderSlugs(path_to_type)
  const folders = await sideBySide(slugs, async (slug) => {
    const $path = joinPath(path_to_type, slug)
    try {
      if (!cache.kept($path)) await giveWay()
      return await read($path)
    } catch (error) {
      const $cant_be_read = codeOf(error)
      if ($cant_be_read !== 'cant_be_read_now') dev.error('Failed to get folder', slug, error)
      if (!isOutOfReach(error)) return undefined
      return { $path, $cant_be_read } as FolderRecord as Folder
    }
  })
  return folders.filter((folder) => folder !== undefined)
}

export async function getFoldersBySlugs({
  path_to_type,
  folder_slugs,
  detailed = false,
  no_files = false,
  can_read_folder = async () => true,
}: {
  path_to_type: ContentPath
  folder_slugs: string[]
  detailed?: boolean
  no_files?: boolean
  can_read_folder?: (folder: { path_to_folder: ContentPath }) => Promise<boolean>
}): Promise<{ folders: FolderRecord[]; failed: { folder_slug: string; code: ErrorCode }[] }> {
  dev.logfunction({ path_to_type, folder_slugs, detailed, no_files })
  const room = roomOfAnswer()
  interface Read {
    folder_slug: string
    folder?: FolderRecord
    code?: ErrorCode
  }
  const read = await sideBySide([...new Set(folder_slugs)], async (folder_slug): Promise<Read> => {
    try {
      const path_to_folder = folderOfType(path_to_type, folder_slug)
      await giveWay()
      if (!(await can_read_folder({ path_to_folder }))) return { folder_slug, code: 'folder_private' }
      const kept = await getFolder({ path_to_folder, detailed })
      room.left -= textOf(kept).length
      if (room.left < 0) throw new CodedError('record_too_long')
      await placeForLong(room.most - room.left)
      const folder: FolderRecord = no_files ? kept : { ...kept }
      if (!no_files) folder.$files = await getRecords({ path_to_folder, room })
      return { folder_slug, folder }
    } catch (error) {
      return { folder_slug, code: codeOf(error) }
    }
  })
  await addTexts(read.flatMap(({ folder }) => folder?.$files ?? []))
  // long texts wait for those of others: somebody would read what was written after they were thrown out
  for (const entry of read) {
    const path_to_folder = entry.folder?.$path
    if (!path_to_folder || (await can_read_folder({ path_to_folder }).catch(() => false))) continue
    delete entry.folder
    entry.code = 'folder_private'
  }
  return {
    folders: read.flatMap(({ folder }) => folder ?? []),
    failed: read.flatMap(({ folder_slug, code }) => (code ? { folder_slug, code } : [])),
  }
}

/** How many folders a folder holds, over all types; bins don't count. */
export async function getFoldersCount({ path_to_folder }: { path_to_folder: ContentPath }): Promise<number> {
  const types = Object.keys(parseAndCheckSchema({ relative_path: path_to_folder })?.$folders ?? {})
  const slugs = await Promise.all(types.map((type) => getFolderSlugs(joinPath(path_to_folder, type))))
  return slugs.flat().length
}

/** The names of a type's visible folders; none when the type has no directory yet. */
export async function getFolderSlugs(path_to_type: ContentPath): Promise<string[]> {
  try {
    const entries = await reading(() => entriesOf(getPathToType(path_to_type)))
    return entries.filter((entry) => entry.isDirectory() && isFolderSlug(entry.name)).map(({ name }) => name)
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') throw error
    dev.logverbose('No dir or folder found', path_to_type)
    return []
  }
}

/** The stored fields alone, as they lie on the disk at this moment, with the password's stored form. */
export async function readFolderMeta(path_to_folder: ContentPath): Promise<FolderRecord> {
  const full_path = getPathToFolder(path_to_folder)
  if (isArriving(full_path)) throw new CodedError('ENOENT', `${path_to_folder} is only arriving`)
  return (await readMetaAt(`${full_path}/${FOLDER_META}`)) as FolderRecord
}

async function readFolderRecord(path_to_folder: ContentPath, stored?: FolderRecord): Promise<FolderRecord> {
  const item = schemaItemOf(path_to_folder)
  // all who ask for it share one reading
  const meta = stored ?? (await workForOthers(() => readFolderMeta(path_to_folder)))
  const folder = { ...bearable(maskPassword(meta), item.fields) }
  // only the server adds these: what an archive brought along could name any text of the place
  for (const name of ['$files', '$cover', '$infos', '$cant_be_read']) delete (folder as Fields)[name]
  const { $preview } = folder
  const [cover, preview] = await Promise.all([
    picturesNow(path_to_folder, getFolderCover({ path_to_folder, item }), ($cover) => {
      if ($cover) tellPicture(path_to_folder, { $cover })
    }),
    getFolderPreview({ path_to_folder, $preview }),
  ])
  const late = preview && latePictures(preview.$path)
  if (late) {
    const tell = async () => {
      const shown = await getFolderPreview({ path_to_folder, $preview })
      if (shown) tellPicture(path_to_folder, { $preview: shown })
    }
    inBackground(`the preview of ${path_to_folder}`, late.then(tell))
  }
  folder.$path = path_to_folder
  if (cover) folder.$cover = cover
  if (preview === undefined) delete folder.$preview
  else folder.$preview = preview
  return folder
}

function tellPicture(path_to_folder: ContentPath, changed_data: Partial<FolderRecord>) {
  forgetFolder(path_to_folder)
  for (const room of [path_to_folder, parentPath(path_to_folder)])
    notices.emit('folderUpdated', room, { path_to_folder, changed_data })
}

export async function getFolderCover({
  path_to_folder,
  item = schemaItemOf(path_to_folder),
}: {
  path_to_folder: ContentPath
  item?: SchemaItem
}): Promise<Cover | false> {
  if (!item.$cover || !existsSync(getPathToUserContent(path_to_folder, COVER_FILENAME))) return false
  try {
    return await mediaMaker.makeFolderCover({ path_to_folder })
  } catch (error) {
    dev.error("couldn't make cover thumbs, returning false", error)
    return false
  }
}

/** A picture, or a text that is kept with its record. Lists carry the previews of all folders, and wait until they are read. */
const longest_preview = 50_000

/** The file that stands for its folder; nothing when it can't be read, or is too long. */
export async function getFolderPreview({
  path_to_folder,
  $preview,
}: {
  path_to_folder: ContentPath
  $preview: unknown
}): Promise<FileRecord | '' | undefined> {
  if (!$preview) return $preview === '' ? '' : undefined
  try {
    const path_to_meta = fileOfFolder(path_to_folder, $preview)
    if (statSync(getPathToMeta(path_to_meta)).size > longest_preview) return undefined
    // a list of projects waits for nothing that films have to tell
    const file = await getRecord({ path_to_meta }, Promise.resolve())
    return JSON.stringify(file).length > longest_preview ? undefined : file
  } catch {
    return undefined
  }
}
