import { existsSync, statSync } from 'node:fs'
import { mkdir, readdir, rmdir } from 'node:fs/promises'
import path from 'node:path'
import { codeOf } from '#common/errors.ts'
import type { ContentPath, TextVersion } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { copyFlushed } from '../disk/aside.ts'
import { entriesOf } from '../disk/entries.ts'
import { hasRoomForMore } from '../disk/free-space.ts'
import { placeForLong } from '../disk/long-texts.ts'
import { discard } from '../disk/patience.ts'
import { moveTree } from '../disk/tree.ts'
import { giveWay, readSmallText } from '../disk/slices.ts'
import { getPathToMedia, getPathToUserContent } from '../paths.ts'
import { LONGEST_CONTENT } from './texts.ts'

interface TextMedia {
  path_to_folder: ContentPath
  media_filename: string
}

/** The versions of `notes.md` lie in `archives/<folder>/notes`, named by the moment at which each was replaced. */
const getPathToVersions = ({ path_to_folder, media_filename }: TextMedia) =>
  getPathToUserContent('archives', path_to_folder, path.parse(media_filename).name)

/** Keeps a copy of a text that is about to change, while there is room for more than the text itself. */
export async function archiveVersion(media: TextMedia): Promise<void> {
  if (!(await hasRoomForMore(getPathToUserContent()))) return
  const folder = getPathToVersions(media)
  const source = getPathToMedia(media.path_to_folder, media.media_filename)
  await mkdir(folder, { recursive: true })
  for (let time = Date.now(); ; time++) {
    const version = path.join(folder, time + path.extname(media.media_filename))
    try {
      return await copyFlushed(source, version)
    } catch (error) {
      if (codeOf(error) !== 'EEXIST') throw error
    }
  }
}

/** Whoever saves one text all night makes a hundred thousand, and a few hundred lists of them would fill the memory. */
const most_versions = 10_000
const LENGTH_IN_LIST = 100

async function latestIn(folder: string): Promise<string[]> {
  const entries = await entriesOf(folder)
  const names = entries.filter((entry) => !entry.isDirectory()).map((entry) => entry.name)
  return names.sort().slice(-most_versions)
}

/**
 * The earlier contents of a text, oldest first: all of them, the latest before others where there is no room for more
 * in one answer, or the `chosen` one alone.
 */
export async function getVersions(media: TextMedia, chosen?: string): Promise<TextVersion[]> {
  try {
    const folder = getPathToVersions(media)
    const names = await latestIn(folder)
    await placeForLong(names.length * LENGTH_IN_LIST)
    const versions: TextVersion[] = names.map((filename) => ({ date: parseInt(filename), filename }))
    let left = LONGEST_CONTENT - names.length * LENGTH_IN_LIST
    for (const version of versions.toReversed()) {
      if (chosen !== undefined && version.filename !== chosen) continue
      const full_path = path.join(folder, version.filename)
      left -= statSync(full_path).size
      await placeForLong(LONGEST_CONTENT - left)
      await giveWay()
      if (left >= 0) version.content = await readSmallText(full_path)
    }
    return versions
  } catch (error) {
    dev.logverbose('No archives for', media.media_filename, error)
    return []
  }
}

/** Removes the versions of one text; its folder may also hold those of a namesake with another extension. */
export async function removeFileArchives(media: TextMedia): Promise<void> {
  const folder = getPathToVersions(media)
  const ext = path.extname(media.media_filename)
  const names = await readdir(folder).catch(() => [])
  const own = names.filter((name) => path.extname(name) === ext && /^\d+$/.test(path.parse(name).name))
  // thousands at once would keep all threads from everybody's files
  for (const name of own) await discard(path.join(folder, name))
  await rmdir(folder).catch(() => {})
}

/** Never fails: the folder itself has moved by then. */
export async function moveFolderArchives({
  path_to_folder,
  path_to_destination_folder,
}: {
  path_to_folder: ContentPath
  path_to_destination_folder: ContentPath
}): Promise<void> {
  const archives = getPathToUserContent('archives', path_to_folder)
  // they may have moved before the server was killed
  if (!existsSync(archives)) return
  await moveTree(archives, getPathToUserContent('archives', path_to_destination_folder)).catch((error) =>
    dev.error('Old versions of texts were left behind:', error),
  )
}

/** Never fails: the folder itself is gone by then. */
export async function removeFolderArchives({
  path_to_folder,
}: {
  path_to_folder: ContentPath
}): Promise<void> {
  await discard(getPathToUserContent('archives', path_to_folder))
}
