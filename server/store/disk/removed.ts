import { existsSync, type Stats } from 'node:fs'
import { utimes } from 'node:fs/promises'
import path from 'node:path'
import { caseless } from '../records/names.ts'
import { isAside } from './aside.ts'
import { isCalledSo } from './own-name.ts'
import { patiently, rename } from './patience.ts'

/**
 * Removing a file gives its meta file such a name. From then on nobody is shown its media, whatever becomes of it:
 * some systems keep a file as long as any program has it open.
 */
const REMOVED = '.removed-'

export const markOf = (full_path_to_media: string) =>
  path.join(path.dirname(full_path_to_media), REMOVED + path.basename(full_path_to_media))

/** The name of the media that such a mark is about; nothing for other names. */
export const removedMedia = (name: string) =>
  name.startsWith(REMOVED) ? name.slice(REMOVED.length) : undefined

/** Nor is it shown by a name that only the disk knows. */
export const isRemoved = (full_path: string): boolean =>
  existsSync(markOf(full_path)) || !isCalledSo(full_path)

/** Nobody is shown the media from now on. By its date it is known again, should another one have taken its place. */
export async function closeBy(full_path_to_meta: string, full_path_to_media: string, { mtime }: Stats) {
  await patiently(() => utimes(full_path_to_meta, mtime, mtime))
  await rename(full_path_to_meta, markOf(full_path_to_media))
}

/** Medias on their way to their place: their names are taken, and nobody clears them up. */
const arriving = new Set<string>()
export const noteArrival = (full_path: string) => arriving.add(caseless(full_path))
export const endArrival = (full_path: string) => arriving.delete(caseless(full_path))
export const isArriving = (full_path: string) => arriving.has(caseless(full_path))

let needing = 0
/** Whether something is being made that may need a media which was removed meanwhile: films are finished first. */
export const areNeeded = () => needing > 0

export async function withMedias<Result>(work: () => Promise<Result>): Promise<Result> {
  needing++
  try {
    return await work()
  } finally {
    needing--
  }
}

/** Names that mean something to the server alone. */
export const isOfServer = (name: string) => isAside(name) || removedMedia(name) !== undefined

/** What is in a folder for others than the server: neither what is being made nor what was removed. */
export function lasting<Entry extends { name: string }>(entries: Entry[]): Entry[] {
  const removed = new Set(entries.map(({ name }) => removedMedia(name)))
  return entries.filter(({ name }) => !isOfServer(name) && !removed.has(name))
}
