import { parentPath } from '#common/paths.ts'
import type { ContentPath, TextVersion } from '#common/records.ts'
import { getVersions } from './files/archives.ts'
import { readFileMeta } from './files/read.ts'

/** The store of files: what the rooms after this one may ask of it. */
export { getFilesBin, removeBinFile, restoreFileFromBin } from './files/bin.ts'
export { addFileToFolder, copyFile } from './files/copy.ts'
export { changeList } from './files/drawings.ts'
export { importFile } from './files/import.ts'
export {
  aMoment,
  getFile,
  getFiles,
  getFilesCount,
  getFileWhereItIs,
  lookAtFiles,
  readFileMeta,
} from './files/read.ts'
export { removeFile, takeBackCopy } from './files/remove.ts'
export { regenerateThumbs } from './files/thumbs.ts'
export { updateFile } from './files/write.ts'

/** The earlier contents of a file's text; none when it has no text, or none was kept. */
export async function getArchives({
  path_to_meta,
  chosen,
}: {
  path_to_meta: ContentPath
  /** The only version whose text is wanted; with an empty name, none is. */
  chosen?: string
}): Promise<TextVersion[]> {
  const meta = await readFileMeta(path_to_meta).catch(() => undefined)
  const media_filename = meta?.$media_filename
  return media_filename
    ? getVersions({ path_to_folder: parentPath(path_to_meta), media_filename }, chosen)
    : []
}
