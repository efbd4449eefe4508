import type { Bin, ContentPath, FileRecord, Moment } from '#common/records.ts'
import { linkOrCopy } from '../disk/aside.ts'
import { getFolderSize } from '../disk/folder-size.ts'
import { followFolders } from '../folders/follow.ts'
import { binOf, fileOfFolder } from '../paths.ts'
import { inTurnOfFolder } from '../records/turns.ts'
import { addCopy } from './copy.ts'
import { readPatiently } from './late-pictures.ts'
import { getFiles } from './read.ts'
import { removeFileForGood } from './remove.ts'

interface BinnedFile {
  path_to_folder: ContentPath
  /** Its name in the bin. */
  meta_filename: string
  /** Refuses it when its turn comes. */
  admit?: (path_to_folder: ContentPath) => Promise<void>
}

/** What was removed from a folder, the latest first. */
export async function getFilesBin({
  path_to_folder,
}: {
  path_to_folder: ContentPath
}): Promise<Bin<FileRecord>> {
  const bin = binOf(path_to_folder)
  const [size, { items, ...rest }] = await Promise.all([
    getFolderSize(bin),
    readPatiently(() => getFiles({ path_to_folder: bin })),
  ])
  return { size, items: latestFirst(items), ...rest }
}

export const latestFirst = <T extends { $date_modified?: Moment }>(items: T[]): T[] =>
  items.toSorted((a, b) => timeOf(b.$date_modified) - timeOf(a.$date_modified))

const timeOf = (moment?: Moment) => new Date(moment ?? 0).getTime() || 0

/**
 * Puts a file back into its folder, under the names it had, and answers with that of its meta file. A folder that moves
 * meanwhile gets it at its new place.
 */
export async function restoreFileFromBin({
  path_to_folder,
  meta_filename,
  admit,
}: BinnedFile): Promise<string> {
  return followFolders().stay(path_to_folder, (path_to_destination_folder) => {
    const bin = binOf(path_to_destination_folder)
    const path_to_meta = fileOfFolder(bin, meta_filename)
    return inTurnOfFolder(bin, async () => {
      // before its names are taken, or whoever brings it back next would get others
      await admit?.(path_to_destination_folder)
      const copy = { path_to_meta, path_to_destination_folder }
      const restored = await addCopy(copy, linkOrCopy, { keep_names: true })
      await removeFileForGood({ path_to_meta })
      return restored
    })
  })
}

export async function removeBinFile({ path_to_folder, meta_filename, admit }: BinnedFile): Promise<void> {
  await followFolders().stay(path_to_folder, async (path_to_folder) => {
    const bin = binOf(path_to_folder)
    const path_to_meta = fileOfFolder(bin, meta_filename)
    const removal = { path_to_meta, admit: async () => admit?.(path_to_folder) }
    await inTurnOfFolder(bin, () => removeFileForGood(removal))
  })
}
