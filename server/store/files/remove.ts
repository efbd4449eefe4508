import { mkdir, rename, rm, utimes } from 'node:fs/promises'
import path from 'node:path'
import { codeOf } from '#common/errors.ts'
import { joinPath, lastSegment, parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath, FileRecord } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { linkOrCopy } from '../disk/aside.ts'
import { readSmallText } from '../disk/slices.ts'
import { readFolderMeta } from '../folders/read.ts'
import { mediaMaker } from '../media-maker.ts'
import { parseMeta } from '../meta-file.ts'
import { getPathToFolder, getPathToMedia, getPathToMeta, isMediaFilename } from '../paths.ts'
import { forgetFile } from '../records/forget.ts'
import { inTurnOfFile } from '../records/turns.ts'
import { binName } from '../schema.ts'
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
    await saveFileMeta(path_to_meta, meta)
    await moveToBin(path_to_meta, meta)
  })
}

export async function removeFileForGood({ path_to_meta }: { path_to_meta: ContentPath }): Promise<void> {
  await inTurnOfFile(path_to_meta, async () => {
    const meta = await readFileMeta(path_to_meta)
    await rm(getPathToMeta(path_to_meta))
    forgetFile(path_to_meta)
    await removeMedia(path_to_meta, meta)
  })
}

/** The bin holds the whole file before anything leaves the folder, so that a crash loses nothing. */
async function moveToBin(path_to_meta: ContentPath, { $media_filename }: FileRecord) {
  const path_to_folder = parentPath(path_to_meta)
  const path_to_bin = joinPath(path_to_folder, binName())
  const bin = getPathToFolder(path_to_bin)
  await mkdir(bin).catch(unless('EEXIST'))
  if (isMediaFilename($media_filename)) {
    const binned = path.join(bin, $media_filename)
    await rm(binned, { force: true })
    await mediaMaker.removeFileThumbs({ path_to_folder: path_to_bin, media_filename: $media_filename })
    await linkOrCopy(getPathToMedia(path_to_folder, $media_filename), binned).catch(unless('ENOENT'))
    // The purge goes by age, and a photo may be older than its bin allows.
    const now = new Date()
    await utimes(binned, now, now).catch(unless('ENOENT'))
  }
  await rename(getPathToMeta(path_to_meta), path.join(bin, lastSegment(path_to_meta)))
  forgetFile(path_to_meta)
  forgetFile(joinPath(path_to_bin, lastSegment(path_to_meta)))
  await removeMedia(path_to_meta, { $media_filename })
}

/** Removes the media of a file that is gone, and all that was made from it, unless another file shows it too. */
async function removeMedia(
  path_to_meta: ContentPath,
  { $media_filename }: Pick<FileRecord, '$media_filename'>,
) {
  const path_to_folder = parentPath(path_to_meta)
  if (!isMediaFilename($media_filename) || (await isStillShown(path_to_folder, $media_filename))) return
  const media = { path_to_folder, media_filename: $media_filename }
  await mediaMaker.removeFileThumbs(media)
  await removeFileArchives(media)
  // Last, since it keeps its name from a new media until then.
  await rm(getPathToMedia(path_to_folder, $media_filename), { force: true })
}

async function isStillShown(path_to_folder: ContentPath, media_filename: string): Promise<boolean> {
  for (const name of await getMetasInFolder(path_to_folder)) {
    const text = await readSmallText(getPathToMeta(joinPath(path_to_folder, name))).catch(() => '')
    if (text.includes(media_filename) && parseMeta(text).$media_filename === media_filename) return true
  }
  return false
}

const unless = (harmless: string) => (error: unknown) => {
  if (codeOf(error) !== harmless) throw error
}
