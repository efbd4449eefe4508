import path from 'node:path'
import { CodedError } from '#common/errors.ts'
import { joinPath, lastSegment, parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { runtime } from '../runtime.ts'
import { asOpened } from './records/names.ts'
import { binName, schemaItemOf } from './schema.ts'

/**
 * The name gate. Every name or path that comes from outside (address, body, stored field, archive entry) passes one
 * of these functions before it touches the disk; nothing else joins outside text to a path.
 */

const isSegment = (name: unknown): name is string =>
  typeof name === 'string' && !/^\.{0,2}$|[/\\\0-\x1f]/.test(name)

/** A folder's own name: never hidden, never a bin. */
export const isFolderSlug = (name: unknown): name is string => isSegment(name) && !/^[_.]/.test(name)

export const isMetaFilename = (name: unknown): name is string =>
  isSegment(name) && !name.startsWith('.') && name.endsWith('.meta.txt')

/** Names that hold fields, secrets, histories or the cover of a folder, which only its administrators change. */
const reserved = /^$|^\.|^meta\.txt$|\.meta\.txt$|^meta_archive\.jsonl$|^meta_cover\.jpeg$|^tokens\.json$/

export const isMediaFilename = (name: unknown): name is string =>
  isSegment(name) && !reserved.test(asOpened(name))

/** The absolute path of anything below the content folder. */
export function getPathToUserContent(...pieces: ContentPath[]): string {
  return path.join(runtime.pathToUserContent, ...segmentsOf(joinPath(...pieces)))
}

/** The absolute path of a folder, living or in a bin, or of the bin of its files. */
export function getPathToFolder(path_to_folder: ContentPath): string {
  if (placesOf(path_to_folder) % 2 !== 0) throw refused(path_to_folder)
  return getPathToUserContent(path_to_folder)
}

/** The absolute path of the directory that holds the folders of a type, or of their bin. */
export function getPathToType(path_to_type: ContentPath): string {
  // the schema takes `cover.jpeg` for a file of the folder before it
  if (placesOf(path_to_type) % 2 !== 1 || lastSegment(path_to_type).includes('.')) throw refused(path_to_type)
  return getPathToUserContent(path_to_type)
}

export function getPathToMeta(path_to_meta: ContentPath): string {
  const name = lastSegment(path_to_meta)
  if (!isMetaFilename(name)) throw refusedName(name)
  return path.join(getPathToFolder(parentPath(path_to_meta)), name)
}

export function getPathToMedia(path_to_folder: ContentPath, media_filename: unknown): string {
  if (!isMediaFilename(media_filename)) throw refusedName(media_filename)
  return path.join(getPathToFolder(path_to_folder), media_filename)
}

/** The content path of one folder of a type, for slugs that a request or an archive names. */
export function folderOfType(path_to_type: ContentPath, folder_slug: unknown): ContentPath {
  if (!isFolderSlug(folder_slug)) throw refused(folder_slug)
  return joinPath(path_to_type, folder_slug)
}

/** The content path of one file of a folder, for names that a request or a stored field names. */
export function fileOfFolder(path_to_folder: ContentPath, meta_filename: unknown): ContentPath {
  if (!isMetaFilename(meta_filename)) throw refusedName(meta_filename)
  return joinPath(path_to_folder, meta_filename)
}

/** Twice as deep as content lies in any folder. One entry may name thousands of directories. */
const deepest = 10
/** Longer names all look alike to the engine: to tell a thousand apart takes it a minute. */
const longest_in_archive = 1000

/** The segments of an archive entry's path; nothing when it could lead out of the folder that it is unpacked into. */
export function segmentsOfEntry(path_in_archive: string): string[] | undefined {
  if (path_in_archive.length > longest_in_archive) return undefined
  const segments = path_in_archive.replace(/\/$/, '').split('/')
  return segments.length <= deepest && segments.every(isSegment) ? segments : undefined
}

/** Where the folders of a type, or the files of a folder, go when they are removed. */
export const binOf = (path: ContentPath): ContentPath => joinPath(path, binName())

/** How many types and slugs a path names. Bins don't count, and the types must be known. */
function placesOf(content_path: ContentPath): number {
  if (content_path === ROOT) return 0
  const places = segmentsOf(content_path).filter((segment) => segment !== binName())
  if (!places.every(isFolderSlug)) throw refused(content_path)
  schemaItemOf(content_path)
  return places.length
}

/** No disk takes more letters, and taking a text of millions apart would hold up everybody. */
const longest_path = 4096

function segmentsOf(content_path: ContentPath): string[] {
  if (content_path === ROOT) return []
  if (content_path.length > longest_path) throw refused(content_path.slice(0, 100))
  const segments = content_path.split('/')
  if (!segments.every(isSegment)) throw refused(content_path)
  return segments
}

const refused = (given: unknown) => new CodedError('invalid_path', `Not a content path: ${String(given)}`)
const refusedName = (given: unknown) =>
  new CodedError('invalid_filename', `Not a file name: ${String(given)}`)
