import { existsSync } from 'node:fs'
import { mkdir, readdir, stat, utimes } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { CodedError, codeOf, unless } from '#common/errors.ts'
import { takeTurns } from '../disk/queues.ts'
import { joinPath, lastSegment, parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath, FileRecord } from '#common/records.ts'
import { inBackground } from '../../log/background.ts'
import { dev } from '../../log/dev-log.ts'
import { linkOrCopy } from '../disk/aside.ts'
import { isOutOfReach } from '../disk/out-of-reach.ts'
import { patiently, rm, rmWhile } from '../disk/patience.ts'
import { areNeeded, closeBy, isArriving, isRemoved, markOf } from '../disk/removed.ts'
import { giveWay } from '../disk/slices.ts'
import { changeInPlace } from '../folders/follow.ts'
import { readFolderMeta } from '../folders/read.ts'
import { mediaMaker } from '../media-maker.ts'
import { aloneAt, parseLines, readMetaText } from '../meta-file.ts'
import { binOf, getPathToFolder, getPathToMedia, getPathToMeta } from '../paths.ts'
import { cache } from '../records/memory.ts'
import { forgetFile } from '../records/forget.ts'
import { nameInBin, numberedFile } from '../records/names.ts'
import { inTurnOfFile, inTurnOfFolder } from '../records/turns.ts'
import { removeFileArchives } from './archives.ts'
import { getMetasInFolder, readFileMeta } from './read.ts'
import { saveFileMeta } from './write.ts'

interface Removal {
  path_to_meta: ContentPath
  /** Refuses the removal when its turn comes. */
  admit?: (path_to_folder: ContentPath) => Promise<void>
}

/** Moves a file to its folder's bin, or deletes it when the instance keeps no bins. */
export async function removeFile({ path_to_meta, admit }: Removal): Promise<void> {
  dev.logfunction({ path_to_meta })
  const { remove_permanently } = await readFolderMeta(ROOT)
  const remove = async () => {
    await admit?.(parentPath(path_to_meta))
    const meta = await readFileMeta(path_to_meta)
    const name_in_bin = remove_permanently === true ? undefined : await copyToBin(path_to_meta, meta)
    await deleteFile({ path_to_meta, admit }, meta, name_in_bin)
  }
  // one at a time: a move would wait for hundreds, and everybody who saves there for the move. And each of two files that
  // show one media would leave it to the other.
  const inTurn: typeof inTurnOfFile = (path, job) =>
    inTurnOfFolder(binOf(parentPath(path)), () => inTurnOfFile(path, job))
  await changeInPlace(path_to_meta, remove, inTurn)
}

/** Deletes a file that lies in a bin, in whose turn this is to be called. */
export async function removeFileForGood({ path_to_meta, admit }: Removal): Promise<void> {
  await inTurnOfFile(path_to_meta, async () => {
    await deleteFile({ path_to_meta, admit }, await readFileMeta(path_to_meta))
  })
}

/** Deletes a copy that was only just made. Whoever let it show somebody's photo meanwhile only puts that into the bin. */
export async function takeBackCopy(path_to_meta: ContentPath): Promise<void> {
  async function admit() {
    const { $media_filename: name } = await readFileMeta(path_to_meta)
    if (name && lastSegment(path_to_meta) !== `${name}.meta.txt`) throw new CodedError('changed_meanwhile')
  }
  const remove = () => removeFileForGood({ path_to_meta, admit })
  await inTurnOfFolder(binOf(parentPath(path_to_meta)), remove).catch((error) => {
    if (codeOf(error) !== 'changed_meanwhile') throw error
    return removeFile({ path_to_meta })
  })
}

async function deleteFile(
  { path_to_meta, admit }: Removal,
  { $media_filename }: FileRecord,
  name_in_bin?: string,
) {
  const path_to_folder = parentPath(path_to_meta)
  const full_path = getPathToMeta(path_to_meta)
  const media = $media_filename ? { path_to_folder, media_filename: $media_filename } : undefined
  const is_last = media !== undefined && !(await isShown(media, path_to_meta))
  // before that, others may have been read for a minute
  await admit?.(path_to_folder)
  if (is_last) await closeMedia(full_path, media)
  else await rm(full_path)
  forgetFile(path_to_meta)
  // Nobody waits for other programs: the media is closed by now.
  if (!is_last) return
  const deletion = deleteMedia(media, name_in_bin).catch((error) =>
    dev.error('Left for the next purge:', error),
  )
  await Promise.race([deletion, wait(1000)])
}

/**
 * The bin holds the whole file before anything leaves the folder, so that a crash loses nothing. Answers with the name
 * of its media there.
 */
async function copyToBin(path_to_meta: ContentPath, meta: FileRecord): Promise<string | undefined> {
  const path_to_folder = parentPath(path_to_meta)
  const path_to_bin = binOf(path_to_folder)
  const full_path_to_bin = getPathToFolder(path_to_bin)
  await mkdir(full_path_to_bin).catch(unless('EEXIST'))
  const present = await readdir(full_path_to_bin)
  const path_to_binned = joinPath(path_to_bin, nameInBin(lastSegment(path_to_meta), present, numberedFile))
  const binned = { ...meta }
  if (meta.$media_filename) {
    const media = getPathToMedia(path_to_folder, meta.$media_filename)
    binned.$media_filename = await putMediaInBin(media, path_to_binned, present)
  }
  await saveFileMeta(path_to_binned, binned)
  return binned.$media_filename
}

/** A media takes the place of its namesake, unless that one belongs to another file of the bin. */
async function putMediaInBin(media: string, path_to_binned: ContentPath, present: string[]): Promise<string> {
  const path_to_folder = parentPath(path_to_binned)
  const wished = nameInBin(path.basename(media), present, numberedFile)
  let media_filename = wished
  const isFree = async () =>
    !isRemoved(getPathToMedia(path_to_folder, media_filename)) &&
    !(await isShown({ path_to_folder, media_filename }, path_to_binned))
  for (let n = 1; !(await isFree()); n++)
    media_filename = nameInBin(numberedFile(wished, n), present, numberedFile)

  const binned = getPathToMedia(path_to_folder, media_filename)
  await rm(binned, { force: true })
  await mediaMaker.removeFileThumbs({ path_to_folder, media_filename })
  await linkOrCopy(media, binned).catch(unless('ENOENT'))
  // The purge goes by age, and a photo may be older than its bin allows.
  const now = new Date()
  await patiently(() => utimes(binned, now, now)).catch(unless('ENOENT'))
  return media_filename
}

interface MediaOfFolder {
  path_to_folder: ContentPath
  media_filename: string
}

/** Takes a file from the list and its media from all visitors at once. */
async function closeMedia(full_path_to_meta: string, { path_to_folder, media_filename }: MediaOfFolder) {
  const media = getPathToMedia(path_to_folder, media_filename)
  const stats = await stat(media).catch(unless('ENOENT'))
  if (!stats) return rm(full_path_to_meta)
  await closeBy(full_path_to_meta, media, stats)
}

/**
 * Deletes a closed media. What was made from it goes along to the bin, if the file did: a thousand photos would keep
 * those waiting who look into it. While others need the media, it is tried again.
 */
async function deleteMedia(media: MediaOfFolder, new_filename?: string): Promise<void> {
  const path_to_destination_folder = binOf(media.path_to_folder)
  if (new_filename) await mediaMaker.moveThumbFiles({ ...media, path_to_destination_folder, new_filename })
  else await mediaMaker.removeFileThumbs(media)
  await removeFileArchives(media)
  await finishRemoval(media)
}

const MINUTE = 60_000

/** Goes on with a removal, whatever held it up, unless somebody brought the file back by hand. */
export async function finishRemoval(media: MediaOfFolder): Promise<void> {
  const full_path = getPathToMedia(media.path_to_folder, media.media_filename)
  const mark = markOf(full_path)
  const timeOf = async (path: string) => (await stat(path).catch(unless('ENOENT')))?.mtime.getTime()
  const isSame = async () => (await timeOf(full_path)) === (await timeOf(mark))
  try {
    if (areNeeded()) throw new Error('A film is being made')
    // One after the other: once the mark is gone, a new media may have the name.
    await takeTurns(mark, async () => {
      if (!existsSync(mark) || isArriving(full_path)) return
      if (!(await isShown(media))) await rmWhile(full_path, isSame)
      if (!existsSync(full_path) || (await isShown(media))) await rm(mark, { force: true })
    })
  } catch (error) {
    dev.log(`Removed and closed, but still on the disk: ${full_path}`, error)
    const goOn = () => inBackground(`the removal of ${full_path}`, finishRemoval(media))
    setTimeout(goOn, MINUTE).unref()
  }
}

/** Tells whether the media is there and shown by a file of its folder, other than the given one. */
async function isShown(
  { path_to_folder, media_filename }: MediaOfFolder,
  path_to_own_meta?: ContentPath,
): Promise<boolean> {
  if (!existsSync(getPathToMedia(path_to_folder, media_filename))) return false
  for (const name of await getMetasInFolder(path_to_folder)) {
    const path_to_meta = joinPath(path_to_folder, name)
    if (path_to_meta !== path_to_own_meta && (await mediaOf(path_to_meta, media_filename)) === media_filename)
      return true
  }
  return false
}

/** Of a file that isn't known yet, only a text that holds the name is taken apart: there may be a thousand. */
async function mediaOf(path_to_meta: ContentPath, sought: string): Promise<unknown> {
  const known = cache.kept<FileRecord>(path_to_meta)
  if (known) return known.$media_filename
  await giveWay()
  const full_path = getPathToMeta(path_to_meta)
  return aloneAt(full_path, async () => {
    const text = await readMetaText(full_path).catch((error) => {
      if (isOutOfReach(error)) throw error
      return ''
    })
    return text.includes(sought) ? parseLines(text).$media_filename : undefined
  })
}
