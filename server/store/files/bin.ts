import { joinPath } from '#common/paths.ts'
import type { ContentPath, FileRecord, Moment } from '#common/records.ts'
import { linkOrCopy } from '../disk/aside.ts'
import { getFolderSize } from '../disk/folder-size.ts'
import { fileOfFolder } from '../paths.ts'
import { binName } from '../schema.ts'
import { addCopy } from './copy.ts'
import { getFiles } from './read.ts'
import { removeFileForGood } from './remove.ts'

interface BinnedFile {
  path_to_folder: ContentPath
  /** Its name in the bin. */
  meta_filename: string
}

const inBin = ({ path_to_folder, meta_filename }: BinnedFile) =>
  fileOfFolder(joinPath(path_to_folder, binName()), meta_filename)

/** What was removed from a folder, the latest first. */
export async function getFilesBin({
  path_to_folder,
}: {
  path_to_folder: ContentPath
}): Promise<{ size: number; items: FileRecord[] }> {
  const bin = joinPath(path_to_folder, binName())
  const [size, items] = await Promise.all([getFolderSize(bin), getFiles({ path_to_folder: bin })])
  return { size, items: latestFirst(items) }
}

export const latestFirst = <T extends { $date_modified?: Moment }>(items: T[]): T[] =>
  items.toSorted((a, b) => timeOf(b.$date_modified) - timeOf(a.$date_modified))

const timeOf = (moment?: Moment) => new Date(moment ?? 0).getTime() || 0

/** Puts a file back into its folder and answers with its name there. */
export async function restoreFileFromBin(binned: BinnedFile): Promise<string> {
  const path_to_meta = inBin(binned)
  const path_to_destination_folder = binned.path_to_folder
  const meta_filename = await addCopy({ path_to_meta, path_to_destination_folder }, linkOrCopy)
  await removeFileForGood({ path_to_meta })
  return meta_filename
}

export const removeBinFile = (binned: BinnedFile) => removeFileForGood({ path_to_meta: inBin(binned) })
