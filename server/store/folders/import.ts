import { createHash } from 'node:crypto'
import { readdir, stat } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import path from 'node:path'
import { CodedError } from '#common/errors.ts'
import { joinPath } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { discard } from '../disk/patience.ts'
import { demandRoom } from '../disk/free-space.ts'
import { isOfServer } from '../disk/removed.ts'
import { giveWay } from '../disk/slices.ts'
import { createUniqueFolderInCache } from '../disk/work-folder.ts'
import { forgetAuthors, META_ARCHIVE_FILENAME } from '../history.ts'
import { alone, FOLDER_META, LARGEST_META, parseMeta, readMetaAt, storeContent } from '../meta-file.ts'
import { bearable, protectPassword } from '../records/fields.ts'
import { asOpened, caseless, slug } from '../records/names.ts'
import { inTurnOfType } from '../records/turns.ts'
import { isForPeople, schemaItemOf } from '../schema.ts'
import { entriesOf, readEntryText, unpackEntry, type ArchiveEntry } from '../transfer/unzip.ts'
import { handleForm, MO } from '../transfer/upload-form.ts'
import { cleanFields, demandShortRecord, isOpenToVisitors, longest_made } from './fields.ts'
import { followFolders } from './follow.ts'
import { placeFolder, withFolderAside } from './place.ts'
import { getFolderSlugs } from './read.ts'
import { ACCOUNTS, requestedSlug } from './slugs.ts'
import { newFolderMeta } from './write.ts'

/** In megabytes: a class's year with all its films, and an account with its portrait, which any visitor may import. */
const largest_folder = 50_000
const largest_profile = 20

/** Photos and films hardly shrink, so that a folder is about as large as its archive; a trap is a thousand times. */
const most_unfolded = 10

const isMeta = ({ segments }: ArchiveEntry) => /(^|\.)meta\.txt$/.test(asOpened(segments?.at(-1) ?? ''))

/** Makes a folder of the type from an uploaded ZIP archive of one, and answers with its path. */
export async function importFolder({
  path_to_type,
  req,
  admit = async () => {},
  is_believed = false,
}: {
  path_to_type: ContentPath
  req: IncomingMessage
  /** Refuses an archive by the form that it came with and, once it is unpacked, by its fields and where it lands. */
  admit?: (path_to_type: ContentPath, fields: { form?: Fields; meta?: Fields }) => Promise<void>
  /** Whether the archive may say who changed what, and hold records as long as they once could be. */
  is_believed?: boolean
}): Promise<ContentPath> {
  dev.logfunction({ path_to_type })
  const { stay } = followFolders()
  const destination_full_folder_path = await createUniqueFolderInCache('import')
  try {
    const upload_max_file_size_in_mo = isOpenToVisitors(path_to_type) ? largest_profile : largest_folder
    const form = await handleForm({ destination_full_folder_path, req, upload_max_file_size_in_mo })
    const { user_additional_meta } = form
    await admit(path_to_type, { form: user_additional_meta })
    const archive = form.path_to_temp_file
    const largest = upload_max_file_size_in_mo * MO
    const longest = isOpenToVisitors(path_to_type) ? longest_records : Infinity
    const { top, room } = await survey(entriesOf(archive, largest / block), longest)
    const { size } = await stat(archive)
    // thousands of empty portraits would fill the disk
    const little = isOpenToVisitors(path_to_type) ? 1 : largest_profile
    if (room > Math.min(largest, little * MO + most_unfolded * size))
      throw new CodedError('imported_folder_not_valid', 'Imported folder would take too much room')
    const name = top ?? path.parse(form.originalFilename).name
    const people = await getFolderSlugs(ACCOUNTS)
    const given = await protectPassword(user_additional_meta)
    return await withFolderAside(path_to_type, async (aside) => {
      await demandRoom(aside, room)
      const stored = await unpack(entriesOf(archive), aside, top)
      const fields = { ...withoutStrangers(stored, people), ...given }
      await forgetOthers(aside, people, is_believed)
      const place = async (path_to_type: ContentPath) => {
        const meta = await cleaned(fields, path_to_type, name)
        // of a backup, which was written when records could be longer, nobody could shorten them
        if (!is_believed) demandShortRecord(path_to_type, meta)
        await storeContent({ full_path: path.join(aside, FOLDER_META), meta })
        await admit(path_to_type, { meta })
        return placeFolder(aside, { path_to_type, mode: 'create', wished: requestedSlug(name) })
      }
      return stay(path_to_type, (path_to_type) => inTurnOfType(path_to_type, () => place(path_to_type)))
    })
  } finally {
    await discard(destination_full_folder_path)
  }
}

/** However small a file is, or a directory, the disk keeps so many bytes for it. */
const block = 4096

/** In bytes, of all meta files of an account together: whoever looks at it gets them all. */
const longest_records = 200_000

/**
 * Finds the folder, which lies at the root of its archive or in one top folder as downloads have it, and the bytes that it
 * takes once unpacked: an archive can't hold more than it says.
 */
async function survey(entries: AsyncIterable<ArchiveEntry>, longest: number) {
  let meta: string[] | undefined
  let before: string[] = []
  let [room, records] = [0, 0]
  for await (const entry of entries) {
    await giveWay()
    const { size, segments = [] } = entry
    if (segments.at(-1) === FOLDER_META && segments.length < (meta?.length ?? 3)) meta = segments
    if (isMeta(entry)) records += size
    // as they are stored, lists take up to twice their length; a class's drawings on one map fill a whole file
    const longest_meta = segments.at(-1) === FOLDER_META ? 2 * longest_made : LARGEST_META
    if (records > longest || (isMeta(entry) && size > longest_meta))
      throw new CodedError('imported_folder_not_valid', 'Imported folder holds a meta file that is too large')
    // archives list one directory after the other
    const first_new = segments.findIndex((name, depth) => name !== before[depth])
    room += size + (first_new < 0 ? 0 : segments.length - first_new) * block
    before = segments
  }
  if (!meta) throw new CodedError('imported_folder_not_valid', 'Imported folder is missing meta.txt')
  return { top: meta.length === 2 ? meta[0] : undefined, room }
}

const pathInside = (segments: string[], top: string | undefined) =>
  top === undefined ? segments : segments[0] === top ? segments.slice(1) : undefined

/** What the server sets itself is set anew, and a password doesn't travel: its stored form would be taken for it. */
async function readMeta(entry: ArchiveEntry): Promise<Fields> {
  const meta = Object.entries(await alone(entry.size, async () => parseMeta(await readEntryText(entry))))
  const travels = (name: string) => isForPeople(name) && name !== '$password'
  return Object.fromEntries(meta.filter(([name]) => travels(name)))
}

/** Whoever signed up later under a name that was never here would have the rights of its owner elsewhere. */
function withoutStrangers(fields: Fields, people: string[]): Fields {
  const paths = people.map((slug) => joinPath(ACCOUNTS, slug))
  const present = ['$admins', '$contributors']
    .filter((name) => Array.isArray(fields[name]))
    .map((name) => [name, (fields[name] as unknown[]).filter((path) => paths.includes(path as string))])
  return { ...fields, ...Object.fromEntries(present) }
}

/** Names in one folder, two for each file. Whenever somebody opened one with more, everybody would wait. */
export const allowed = { names: 20_000 }

/** The same for the publications and all else in the folder, whose packer could also have written any author. */
async function forgetOthers(full_path_to_folder: string, people: string[], is_believed: boolean) {
  const entries = await readdir(full_path_to_folder, { withFileTypes: true })
  if (!is_believed && entries.length > allowed.names)
    throw new CodedError('imported_folder_not_valid', `A folder in the archive holds ${entries.length} names`)
  for (const entry of entries) {
    const full_path = path.join(full_path_to_folder, entry.name)
    const name = caseless(entry.name)
    if (entry.isDirectory()) await forgetOthers(full_path, people, is_believed)
    if (name === FOLDER_META) await giveWay()
    if (name === META_ARCHIVE_FILENAME && !is_believed) await forgetAuthors(full_path)
    // what can't be read gives no rights
    const fields = name === FOLDER_META && (await readMetaAt(full_path).catch(() => undefined))
    if (fields) await storeContent({ full_path, meta: withoutStrangers(fields, people) })
  }
}

/**
 * Of a folder. `100% us` would mean something else in an address, and lead elsewhere, so it becomes `100-us-` with a mark
 * that tells it from `100 us`. Browsers leave out a space at the end: whoever removed `book ` would remove `book`.
 */
const soundName = (name: string) =>
  /[%?#]|\s$/.test(name)
    ? `${slug(name)}-${createHash('sha256').update(name).digest('hex').slice(0, 4)}`
    : name

/** Gives the folder's own fields, which are still to be checked. */
async function unpack(entries: AsyncIterable<ArchiveEntry>, aside: string, top: string | undefined) {
  let fields: Fields | undefined
  const left_out: string[] = []
  for await (const entry of entries) {
    const inside = entry.segments && pathInside(entry.segments, top)
    const is_file = !entry.name.endsWith('/')
    if (inside?.[0] === 'projects' && (inside.length > 1 || !is_file))
      throw new CodedError(
        'imported_folder_is_a_space',
        'Imported folder seems to be a space and not a project',
      )
    const segments = inside?.map((name, place) =>
      is_file && place === inside.length - 1 ? name : soundName(name),
    )
    if (!segments || segments.some(isOfServer)) {
      if (left_out.length < 20) left_out.push(entry.name)
    } else if (segments.join('/') === FOLDER_META) fields ??= await readMeta(entry)
    else if (segments.length > 0) await unpackEntry(entry, aside, segments)
  }
  if (left_out.length) dev.error('Left out of the imported folder:', left_out)
  return fields!
}

async function cleaned(fields: Fields, path_to_type: ContentPath, name: string): Promise<Fields> {
  const { fields: declared = {} } = schemaItemOf(path_to_type)
  // an older version may have stored a word where a list belongs
  const borne = bearable(fields, declared)
  const meta = 'title' in declared ? { ...borne, title: `Import – ${borne.title || name}` } : borne
  const kept = await cleanFields({ meta, path_to_type, handle_duplicates: 'correct' })
  return newFolderMeta(kept, path_to_type)
}
