import { existsSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { unless } from '#common/errors.ts'
import { takeTurns } from '../disk/queues.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { asideIn } from '../disk/aside.ts'
import { demandRoom, HALF_OF_IT } from '../disk/free-space.ts'
import { signs_of_use, standsFor } from '../disk/incomplete.ts'
import { discard, rename } from '../disk/patience.ts'
import { closeBy, endArrival, isArriving, markOf, noteArrival, removedMedia } from '../disk/removed.ts'
import { giveWay } from '../disk/slices.ts'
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
import { finishRemoval } from './remove.ts'

/**
 * Takes the wished name in the folder, or the first free one after it: `a.jpg`, `a-1.jpg`, `a-2.jpg`. Ten tablets may
 * send their `image.jpg` at once, so they take turns.
 */
const takeName = (place: Place, take: (full_path: string) => unknown): Promise<string> =>
  takeTurns(`names in ${place.path_to_folder}`, async () => {
    const name = await firstFreeName(place)
    await take(path.join(getPathToFolder(place.path_to_folder), name))
    return name
  })

/** Somebody may have filled dozens of folders with thousands, and everybody would wait while a file is added to each. */
const names_at_once = 1000

/**
 * Names in the bin aren't free: a story that shows one pupil's `image.jpg` would show the next pupil's once the first is
 * removed. Nor is `IMAGE.JPG` beside `image.jpg`: on many disks they are one file, and content may be copied there.
 */
async function firstFreeName({
  path_to_folder,
  wished,
  isAllowed,
  numbered = numberedFile,
  given_back = [],
}: Place): Promise<string> {
  const folder = getPathToFolder(path_to_folder)
  const present = await readdir(folder)
  const binned = (await readdir(getPathToFolder(binOf(path_to_folder))).catch(unless('ENOENT'))) ?? []
  // a file named "projects" would keep everybody from making one, and "archives" from saving any text
  const kept_free = [...signs_of_use, ...Object.keys(schemaItemOf(path_to_folder).$folders ?? {})]
  const others = [...kept_free, ...present, ...binned.filter((name) => !given_back.includes(name))]
  const taken = new Set<string>()
  for (const [place, name] of others.entries()) {
    if (place % names_at_once === names_at_once - 1) await giveWay()
    taken.add(caseless(removedMedia(name) ?? standsFor(name)))
  }
  for (let n = 0; ; n++) {
    if (n % names_at_once === names_at_once - 1) await giveWay()
    const name = n === 0 ? wished : numbered(wished, n)
    // a record may have come before its media, from a backup or a sync program that would then replace this one
    if ([name, `${name}.meta.txt`].some((name) => taken.has(caseless(name))) || !isAllowed(name)) continue
    const full_path = path.join(folder, name)
    // the disk is asked as well: Windows also knows `class-party.mp4` as `CLASS-~1.MP4`
    if (!isArriving(full_path) && !existsSync(full_path)) return name
  }
}

interface Place {
  path_to_folder: ContentPath
  wished: string
  isAllowed: (name: string) => boolean
  numbered?: (name: string, n: number) => string
  /** Names of a file that returns from the bin. */
  given_back?: string[]
  /** Refuses the file in the moment when it would be there. */
  admit?: Admit
}

export type Admit = (path_to_folder: ContentPath) => Promise<void>

export interface MediaPlace extends Pick<Place, 'path_to_folder' | 'wished' | 'given_back' | 'admit'> {
  /** The finished media, which leaves this place. */
  full_path: string
  /** Otherwise the meta file is named after the media. */
  wished_meta?: string
}

/**
 * Puts a finished media in its place, and beside it the meta file that `metaFor` its new name gives. That one first
 * closes the media, as if it were removed: a crash leaves none that opens and that nobody finds.
 */
export async function placeWithMedia(
  { full_path, path_to_folder, wished, wished_meta, given_back, admit }: MediaPlace,
  metaFor: (media_filename: string) => Promise<Fields>,
): Promise<string> {
  const place = { path_to_folder, given_back }
  const media_filename = await takeName({ ...place, wished, isAllowed: isMediaFilename }, noteArrival)
  const media = getPathToMedia(path_to_folder, media_filename)
  try {
    // Somebody may have deleted a media of this name by hand, and its thumbnails would stand for the new one.
    await mediaMaker.removeFileThumbs({ path_to_folder, media_filename })
    const meta = await metaFor(media_filename)
    const meta_filename = await withMetaAside(path_to_folder, meta, async (aside) => {
      await closeBy(aside, media, await stat(full_path))
      await rename(full_path, media)
      const wished = wished_meta ?? `${media_filename}.meta.txt`
      return placeMetaFile(markOf(media), { ...place, wished, admit })
    })
    endArrival(media)
    return meta_filename
  } catch (error) {
    // those of the source of a copy
    await mediaMaker.removeFileThumbs({ path_to_folder, media_filename })
    endArrival(media)
    await finishRemoval({ path_to_folder, media_filename })
    throw error
  }
}

/** Writes the meta file of a new file under the first free name. */
export const placeMeta = (meta: Fields, place: Omit<Place, 'isAllowed'>): Promise<string> =>
  withMetaAside(place.path_to_folder, meta, (aside) => placeMetaFile(aside, place))

async function withMetaAside<Result>(
  path_to_folder: ContentPath,
  meta: Fields,
  work: (aside: string) => Promise<Result>,
): Promise<Result> {
  const aside = asideIn(getPathToFolder(path_to_folder))
  await demandRoom(getPathToFolder(path_to_folder), 0, HALF_OF_IT)
  try {
    await storeContent({ full_path: aside, meta })
    return await work(aside)
  } finally {
    await discard(aside)
  }
}

async function placeMetaFile(full_path: string, place: Omit<Place, 'isAllowed'>): Promise<string> {
  const take = async (destination: string) => {
    await place.admit?.(place.path_to_folder)
    await rename(full_path, destination)
  }
  const meta_filename = await takeName({ ...place, isAllowed: isMetaFilename }, take)
  forgetFile(fileOfFolder(place.path_to_folder, meta_filename))
  return meta_filename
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
