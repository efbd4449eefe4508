import { existsSync, mkdirSync, statSync } from 'node:fs'
import { copyFile, cp, mkdir, stat } from 'node:fs/promises'
import { basename, dirname, extname, join, parse, relative, sep } from 'node:path'
import { ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { runtime } from '../../runtime.ts'
import { entriesOf } from '../../store/disk/entries.ts'
import { demandRoom, HALF_OF_IT } from '../../store/disk/free-space.ts'
import { discard, rename } from '../../store/disk/patience.ts'
import { type Line, lineNow, workFor } from '../../store/disk/queues.ts'
import { noteReader } from '../../store/disk/readers.ts'
import { isRemoved } from '../../store/disk/removed.ts'
import { moveTree } from '../../store/disk/tree.ts'
import type { MediaMaker, MovedMedia } from '../../store/media-maker.ts'
import { endingWith, untilUnwanted } from '../aside.ts'
import { getPathToUserContent } from '../../store/paths.ts'

/**
 * The tree below `thumbs` mirrors the content folders. What belongs to one media lies directly in the folder's
 * thumbnail folder, under names that begin with the media's own.
 */
export const fullPathTo = (path_to_folder: ContentPath) => getPathToUserContent('thumbs', path_to_folder)

/** The endings of what is made: `photo.jpg.50.jpeg` is of `photo.jpg`, not of a file named `photo`. */
const endings = /^(infos|streams|sizes|no_preview|\d+|50pc|waveform|page-1|ogimage)(\.|$)/

const belongsTo = (name: string, media_filename: string) =>
  name.startsWith(`${media_filename}.`) && endings.test(name.slice(media_filename.length + 1))

/** The path that something of the thumbnail tree would have in the folder of its media. */
const besideMedia = (full_path: string) =>
  join(runtime.pathToUserContent, relative(fullPathTo(ROOT), full_path))

/** Whether the media from which something was made is still there for people; the path is the one beside it. */
export function hasMedia(full_path: string): boolean {
  const name = basename(full_path)
  for (let end = name.lastIndexOf('.'); end > 0; end = name.lastIndexOf('.', end - 1)) {
    const media = full_path.slice(0, end - name.length)
    if (belongsTo(name, name.slice(0, end)) && existsSync(media)) return !isRemoved(media)
  }
  return false
}

/** The absolute path of a folder's thumbnail folder, which exists from then on. */
export function getThumbFolderPath(path_to_folder: ContentPath): string {
  const full_path = fullPathTo(path_to_folder)
  mkdirSync(full_path, { recursive: true })
  return full_path
}

/** The time in whole milliseconds at which a file was made; nothing when it is missing or a crash left it empty. */
export function timeOf(full_path: string): number | undefined {
  const stats = statSync(full_path, { throwIfNoEntry: false })
  return stats?.size ? Math.floor(stats.mtimeMs) : undefined
}

const making = new Map<string, { end: AbortController; made: Promise<unknown> }>()

/**
 * Makes something of the thumbnail tree once, however many ask for it meanwhile; its folder is there by then. Whoever asked
 * first stands in line for it, and what they want of several folders or kinds takes turns: nobody's photos wait for all
 * those that somebody else has sent, into however many folders.
 */
export function makeOnce<Made>(full_path: string, make: () => Promise<Made>): Promise<Made> {
  const underway = making.get(full_path)
  if (underway) return underway.made as Promise<Made>
  mkdirSync(dirname(full_path), { recursive: true })
  const end = new AbortController()
  const isOver = noteReader(besideMedia(full_path), () => giveUp((path) => path === full_path))
  const [household, person] = lineNow()
  const part = `${dirname(full_path)} ${extname(parse(full_path).name)}`
  // what something else is made of belongs to that
  const line: Line = untilUnwanted().signal ? lineNow() : [household, person, part]
  const made = workFor(line, () => endingWith(end.signal, make)).finally(() => {
    isOver()
    if (making.get(full_path)?.end === end) making.delete(full_path)
  })
  making.set(full_path, { end, made })
  return made
}

/** Nobody waits for what is being made from a media that goes: from now on it leaves nothing behind. */
function giveUp(isGone: (full_path: string) => boolean) {
  for (const [path, { end }] of making) {
    if (!isGone(path)) continue
    end.abort()
    making.delete(path)
  }
}

export async function removeFileThumbs({
  path_to_folder,
  media_filename,
}: {
  path_to_folder: ContentPath
  media_filename: string
}) {
  const thumb_folder = fullPathTo(path_to_folder)
  giveUp((path) => dirname(path) === thumb_folder && belongsTo(basename(path), media_filename))
  const names = await filesOf(thumb_folder, media_filename).catch(() => [])
  await Promise.all(names.map((name) => discard(join(thumb_folder, name))))
}

export async function removeFolderThumbs({ path_to_folder }: { path_to_folder: ContentPath }) {
  const thumb_folder = fullPathTo(path_to_folder)
  giveUp((path) => path.startsWith(thumb_folder + sep))
  // Whoever still reads the folder may write here meanwhile. What stays is no reason to keep the folder itself.
  await discard(thumb_folder)
}

/** What was made since the folder began to be copied may show a picture that came too late for the copy. */
export async function duplicateThumbFolder({
  path_to_source_folder,
  path_to_destination_folder,
  made_before,
  takes = async () => true,
}: Parameters<MediaMaker['duplicateThumbFolder']>[0]) {
  const folder = getThumbFolderPath(path_to_source_folder)
  await cp(folder, getThumbFolderPath(path_to_destination_folder), {
    recursive: true,
    async filter(source) {
      await demandRoom(folder, 0, HALF_OF_IT)
      const stats = await stat(source)
      if (!stats.isDirectory()) return stats.mtimeMs < made_before
      return source === folder || takes(relative(folder, source).replaceAll(sep, '/'), true)
    },
  })
}

/** What is being made at this moment is made again where it is missing. The daily purge finds what was half done. */
export async function moveThumbFolder({
  path_to_source_folder,
  path_to_destination_folder,
}: {
  path_to_source_folder: ContentPath
  path_to_destination_folder: ContentPath
}) {
  giveUp((path) => path.startsWith(fullPathTo(path_to_source_folder) + sep))
  await moveTree(fullPathTo(path_to_source_folder), fullPathTo(path_to_destination_folder))
}

/** What can't be moved is made again when it is asked for. */
export async function moveThumbFiles(files: MovedMedia) {
  const { path_to_folder, media_filename, path_to_destination_folder, new_filename } = files
  const source = fullPathTo(path_to_folder)
  const destination = getThumbFolderPath(path_to_destination_folder)
  giveUp((path) => dirname(path) === source && belongsTo(basename(path), media_filename))
  const names = await filesOf(source, media_filename).catch(() => [])
  const move = (name: string) =>
    rename(join(source, name), join(destination, new_filename + name.slice(media_filename.length)))
  await Promise.all(names.map((name) => move(name).catch(() => discard(join(source, name)))))
}

export async function copyThumbFiles({
  path_to_folder,
  media_filename,
  path_to_destination_folder,
  new_filename,
}: MovedMedia) {
  await copyAllThumbsForFile({
    full_path_to_thumb: fullPathTo(path_to_folder),
    full_path_to_new_thumb: fullPathTo(path_to_destination_folder),
    media_filename,
    new_filename,
  })
}

/** Copies what was made from one media; what can't be copied is made again when it is asked for. */
export async function copyAllThumbsForFile({
  full_path_to_thumb,
  full_path_to_new_thumb,
  media_filename,
  new_filename = media_filename,
}: {
  full_path_to_thumb: string
  full_path_to_new_thumb: string
  media_filename: string
  new_filename?: string
}) {
  try {
    const names = await filesOf(full_path_to_thumb, media_filename)
    await mkdir(full_path_to_new_thumb, { recursive: true })
    for (const name of names) {
      await demandRoom(full_path_to_new_thumb, 0, HALF_OF_IT)
      const new_name = new_filename + name.slice(media_filename.length)
      await copyFile(join(full_path_to_thumb, name), join(full_path_to_new_thumb, new_name))
    }
  } catch (error) {
    dev.logverbose('The thumbnails were not all copied:', error)
  }
}

async function filesOf(thumb_folder: string, media_filename: string): Promise<string[]> {
  const entries = await entriesOf(thumb_folder)
  return entries
    .filter((entry) => !entry.isDirectory() && belongsTo(entry.name, media_filename))
    .map((entry) => entry.name)
}
