import { existsSync } from 'node:fs'
import { mkdir, readdir, utimes } from 'node:fs/promises'
import path from 'node:path'
import { unless } from '#common/errors.ts'
import { joinPath, lastSegment, parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath, FileRecord } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { linkOrCopy } from '../disk/aside.ts'
import { discard, patiently, rm } from '../disk/patience.ts'
import { readFolderMeta } from '../folders/read.ts'
import { mediaMaker } from '../media-maker.ts'
import { parseMeta, readMetaText } from '../meta-file.ts'
import { binOf, getPathToFolder, getPathToMedia, getPathToMeta, isMediaFilename } from '../paths.ts'
import { cache } from '../records/cache.ts'
import { forgetFile } from '../records/forget.ts'
import { nameInBin, numberedFile } from '../records/names.ts'
import { inTurnOfFile, inTurnOfFolder } from '../records/turns.ts'
import { removeFileArchives } from './archives.ts'
import { getMetasInFolder, readFileMeta } from './read.ts'
import { saveFileMeta } from './write.ts'

/** Moves a file to its folder's bin, or deletes it when the instance keeps no bins. */
export async function removeFile({ path_to_meta }: { path_to_meta: ContentPath }): Promise<void> {
  dev.logfunction({ path_to_meta })
  const { remove_permanently } = await readFolderMeta(ROOT)
  if (remove_permanently === true) return removeFileForGood({ path_to_meta })
  await inTurnOfFile(path_to_meta, async () => {
    const meta = await readFileMeta(path_to_meta)
    const bin = binOf(parentPath(path_to_meta))
    const name_in_bin = await inTurnOfFolder(bin, () => copyToBin(path_to_meta, meta))
    await deleteFile(path_to_meta, meta, name_in_bin)
  })
}

export async function removeFileForGood({ path_to_meta }: { path_to_meta: ContentPath }): Promise<void> {
  await inTurnOfFile(path_to_meta, async () => deleteFile(path_to_meta, await readFileMeta(path_to_meta)))
}

async function deleteFile(path_to_meta: ContentPath, meta: FileRecord, name_in_bin?: string) {
  await rm(getPathToMeta(path_to_meta))
  forgetFile(path_to_meta)
  await removeMedia(path_to_meta, meta, name_in_bin)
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
  if (isMediaFilename(meta.$media_filename)) {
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
  for (let n = 1; await isShown({ path_to_folder, media_filename }, path_to_binned); n++)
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

/**
 * Removes the media of a file that is gone, unless another file shows it too. What was made from it goes along to the
 * bin, if the file did: a thousand photos would keep those waiting who look into it.
 */
async function removeMedia(
  path_to_meta: ContentPath,
  { $media_filename }: FileRecord,
  new_filename?: string,
) {
  if (!isMediaFilename($media_filename)) return
  const media = { path_to_folder: parentPath(path_to_meta), media_filename: $media_filename }
  if (await isShown(media)) return
  const path_to_destination_folder = binOf(media.path_to_folder)
  if (new_filename) await mediaMaker.moveThumbFiles({ ...media, path_to_destination_folder, new_filename })
  else await mediaMaker.removeFileThumbs(media)
  await removeFileArchives(media)
  // Last, since it keeps its name from a new media until then.
  await discard(getPathToMedia(media.path_to_folder, media.media_filename))
}

/** Tells whether the media is there and shown by a file of its folder, other than the given one. */
async function isShown(
  { path_to_folder, media_filename }: { path_to_folder: ContentPath; media_filename: string },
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
  const text = await readMetaText(getPathToMeta(path_to_meta)).catch(() => '')
  return text.includes(sought) ? parseMeta(text).$media_filename : undefined
}
