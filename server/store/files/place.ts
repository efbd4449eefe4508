import { link, open, readdir } from 'node:fs/promises'
import path from 'node:path'
import { codeOf, unless } from '#common/errors.ts'
import { takeTurns } from '../disk/queues.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { asideIn } from '../disk/aside.ts'
import { standsFor } from '../disk/incomplete.ts'
import { discard, rename } from '../disk/patience.ts'
import { removedMedia } from '../disk/removed.ts'
import { mediaMaker } from '../media-maker.ts'
import { storeContent } from '../meta-file.ts'
import {
  binOf,
  fileOfFolder,
  getPathToFolder,
  getPathToMedia,
  isMediaFilename,
  isMetaFilename,
} from '../paths.ts'
import { forgetFile } from '../records/forget.ts'
import { caseless, numberedFile, slug } from '../records/names.ts'
import { schemaItemOf } from '../schema.ts'

/**
 * Gives a finished file, which its caller then discards, its name in the folder, or the first free one after it: `a.jpg`, `a-1.jpg`, `a-2.jpg`. Ten
 * tablets may send their `image.jpg` at once, so the name is taken and never found free. Names in the bin aren't free
 * either: a story that shows one pupil's `image.jpg` would show the next pupil's once the first is removed. Nor is
 * `IMAGE.JPG` beside `image.jpg`: on many disks they are one file, and content may be copied there.
 */
const placeFile = (full_path: string, place: Place): Promise<string> =>
  takeTurns(`names in ${place.path_to_folder}`, () => takeFirstFree(full_path, place))

async function takeFirstFree(
  full_path: string,
  { path_to_folder, wished, isAllowed, numbered = numberedFile, given_back = [] }: Place,
): Promise<string> {
  const folder = getPathToFolder(path_to_folder)
  const present = await readdir(folder)
  const binned = (await readdir(getPathToFolder(binOf(path_to_folder))).catch(unless('ENOENT'))) ?? []
  // a file named "projects" would keep everybody from making one
  const types = Object.keys(schemaItemOf(path_to_folder).$folders ?? {})
  const others = [...types, ...present, ...binned.filter((name) => !given_back.includes(name))]
  const taken = new Set(others.map((name) => caseless(removedMedia(name) ?? standsFor(name))))
  for (let n = 0; ; n++) {
    const name = n === 0 ? wished : numbered(wished, n)
    if (isAllowed(name) && !taken.has(caseless(name)) && (await takeName(full_path, path.join(folder, name))))
      return name
  }
}

interface Place {
  path_to_folder: ContentPath
  wished: string
  isAllowed: (name: string) => boolean
  numbered?: (name: string, n: number) => string
  /** Names of a file that returns from the bin. */
  given_back?: string[]
}

async function takeName(full_path: string, destination: string): Promise<boolean> {
  try {
    await link(full_path, destination)
    return true
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false
    if (codeOf(error) === 'ENOENT') throw error
  }
  // Disks without links, such as memory sticks: an empty file holds the place.
  try {
    await (await open(destination, 'wx')).close()
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false
    throw error
  }
  try {
    await rename(full_path, destination)
    return true
  } catch (error) {
    await discard(destination)
    throw error
  }
}

export interface MediaPlace extends Pick<Place, 'path_to_folder' | 'wished' | 'given_back'> {
  full_path: string
  /** Otherwise the meta file is named after the media. */
  wished_meta?: string
}

/**
 * Puts a finished media in its place, and beside it the meta file that `metaFor` its new name gives; neither stays
 * without the other.
 */
export async function placeWithMedia(
  { full_path, path_to_folder, wished, wished_meta, given_back }: MediaPlace,
  metaFor: (media_filename: string) => Promise<Fields>,
): Promise<string> {
  const media_filename = await placeFile(full_path, {
    path_to_folder,
    wished,
    isAllowed: isMediaFilename,
    given_back,
  })
  try {
    // Somebody may have deleted a media of this name by hand, and its thumbnails would stand for the new one.
    await mediaMaker.removeFileThumbs({ path_to_folder, media_filename })
    const meta = await metaFor(media_filename)
    return await placeMeta(meta, {
      path_to_folder,
      wished: wished_meta ?? `${media_filename}.meta.txt`,
      given_back,
    })
  } catch (error) {
    await discard(getPathToMedia(path_to_folder, media_filename))
    throw error
  }
}

/** Writes the meta file of a new file under the first free name. */
export async function placeMeta(meta: Fields, place: Omit<Place, 'isAllowed'>): Promise<string> {
  const aside = asideIn(getPathToFolder(place.path_to_folder))
  try {
    await storeContent({ full_path: aside, meta })
    const meta_filename = await placeFile(aside, { ...place, isAllowed: isMetaFilename })
    forgetFile(fileOfFolder(place.path_to_folder, meta_filename))
    return meta_filename
  } finally {
    await discard(aside)
  }
}

/** Other signs mean something in an address or can't be stored on every disk. */
const extension = /^\.[^\0-\x1f"#%*:<>?|]{1,20}$/

/** The name under which a received file is kept: the slug of its own, and its extension as it came. */
export function mediaNameFor(received_name: string): string {
  const name = received_name
    .slice(Math.max(received_name.lastIndexOf('/'), received_name.lastIndexOf('\\')) + 1)
    .trim()
  const ext = path.extname(name)
  return extension.test(ext) ? slug(name.slice(0, -ext.length)) + ext : slug(name)
}
