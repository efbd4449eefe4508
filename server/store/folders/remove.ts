import { mkdir, readdir, utimes } from 'node:fs/promises'
import { CodedError, codeOf, unless, type ErrorCode } from '#common/errors.ts'
import { folderAbove, joinPath, lastSegment, parentPath, ROOT } from '#common/paths.ts'
import type { Bin, ContentPath, FolderRecord } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { asideIn } from '../disk/aside.ts'
import { getSizesIn } from '../disk/folder-size.ts'
import { discard, MOMENT_MS, rename } from '../disk/patience.ts'
import { removeTree } from '../disk/tree.ts'
import { removeFolderArchives } from '../files/archives.ts'
import { latestFirst } from '../files/bin.ts'
import { readPatiently } from '../files/late-pictures.ts'
import type { Admit } from '../files/place.ts'
import { mediaMaker } from '../media-maker.ts'
import { saveMetaAtPath } from '../meta-file.ts'
import { binOf, folderOfType, getPathToFolder, getPathToType, getPathToUserContent } from '../paths.ts'
import { forgetTree } from '../records/forget.ts'
import { nameInBin } from '../records/names.ts'
import { inTurnOfFolder, inTurnOfType } from '../records/turns.ts'
import { binName } from '../schema.ts'
import { leavePlace } from './departures.ts'
import { departure, followFolders, type Followed, type Leave } from './follow.ts'
import { moveThumbs } from './move.ts'
import { placeFolder } from './place.ts'
import { lookAtFolders, readFolderMeta } from './read.ts'

/** Moves a folder to its type's bin, or deletes it when the instance keeps no bins. */
export async function removeFolder({
  path_to_folder,
  admit,
  settle,
  folders = followFolders(),
}: {
  path_to_folder: ContentPath
  /** Refuses the removal as it begins: others may be at work in the folder for a while. */
  admit?: Admit
  /** Draws the consequences as soon as it is gone: to delete what is left of it may take as long. */
  settle?: (path_to_folder: ContentPath) => Promise<void>
  /** Since it was chosen: another one may have its place when its turn comes. */
  folders?: Followed
}): Promise<void> {
  dev.logfunction({ path_to_folder })
  const path_to_type = parentPath(path_to_folder)
  const full_path = getPathToFolder(folderOfType(path_to_type, lastSegment(path_to_folder)))
  const { remove_permanently } = await readFolderMeta(ROOT)
  /** What is deleted once others have had their turn: there may be thousands of files. */
  const left: string[] = []
  const takeAway = async (place: string) => {
    const aside = asideIn(getPathToType(path_to_type))
    await rename(place, aside, MOMENT_MS)
    left.push(aside)
  }

  const remove = async (leave: Leave) => {
    folders.demandThere(path_to_folder)
    const meta = await readFolderMeta(path_to_folder).catch(unless('record_is_damaged'))
    await admit?.(path_to_folder)
    if (remove_permanently === true) return leave(undefined, () => takeAway(full_path))

    const now = new Date()
    // the purge goes by age
    await utimes(full_path, now, now)
    // on a full disk, whoever removes something wants to make room
    if (meta)
      await saveMetaAtPath({
        relative_path: path_to_folder,
        meta: { ...meta, $date_modified: now },
        first: async () => admit?.(path_to_folder),
      }).catch(unless('ENOSPC'))
    const path_to_binned = await placeInBin(path_to_folder, admit)
    const namesake = [getPathToFolder(path_to_binned), getPathToUserContent('thumbs', path_to_binned)]
    for (const place of namesake) await takeAway(place).catch(unless('ENOENT'))
    await leave(path_to_binned, () => rename(full_path, getPathToFolder(path_to_binned), MOMENT_MS))
    await moveThumbs(path_to_folder, path_to_binned)
  }
  // In the type's turn, so that no new folder takes the slug before everything about the old one is gone.
  const removeInTurn = async (leave: Leave) => {
    await inTurnOfFolder(path_to_folder, () => remove(leave))
    await settle?.(path_to_folder)
    // what can't be taken away is deleted here
    for (const kept of ['thumbs', 'archives'])
      await takeAway(getPathToUserContent(kept, path_to_folder)).catch(() => {})
    await forgetAll(path_to_folder)
    await removeFolderArchives({ path_to_folder })
  }
  await departure(path_to_folder, (leave) => inTurnOfType(path_to_type, () => removeInTurn(leave)))
  for (const aside of left) await discard(aside)
}

/**
 * Whoever may empty the bin replaces a namesake there. By a folder of that name, others would delete for good what isn't
 * theirs, so both stay.
 */
async function placeInBin(path_to_folder: ContentPath, admit: Admit = async () => {}): Promise<ContentPath> {
  const bin = binOf(parentPath(path_to_folder))
  await mkdir(getPathToType(bin)).catch(unless('EEXIST'))
  const present = await readdir(getPathToType(bin))
  const spares = await admit(folderAbove(path_to_folder) ?? ROOT).then(
    () => false,
    () => true,
  )
  return joinPath(bin, nameInBin(lastSegment(path_to_folder), present, undefined, spares))
}

export async function removeFolders({
  path_to_type,
  folder_slugs,
  admit,
  settle,
}: {
  path_to_type: ContentPath
  folder_slugs: string[]
  admit?: Admit
  settle?: (path_to_folder: ContentPath) => Promise<void>
}): Promise<{ success: string[]; failed: { folder_slug: string; code: ErrorCode }[] }> {
  const success: string[] = []
  const failed: { folder_slug: string; code: ErrorCode }[] = []
  const folders = followFolders()
  for (const folder_slug of new Set(folder_slugs)) {
    try {
      await removeFolder({ path_to_folder: folderOfType(path_to_type, folder_slug), admit, settle, folders })
      success.push(folder_slug)
    } catch (error) {
      failed.push({ folder_slug, code: codeOf(error) })
    }
  }
  return { success, failed }
}

/** What was removed from a type, the latest first. */
export async function getFolderBinContent({
  path_to_type,
}: {
  path_to_type: ContentPath
}): Promise<Bin<FolderRecord>> {
  const bin = binOf(path_to_type)
  const [{ size, of }, { items, ...rest }] = await Promise.all([
    getSizesIn(bin),
    readPatiently(() => lookAtFolders(bin)),
  ])
  const measured = items.map((item) => ({ ...item, $infos: { size: of.get(lastSegment(item.$path)) ?? 0 } }))
  return { size, items: latestFirst(measured), ...rest }
}

/** Puts a folder back under its slug, or the next free one, and answers with its path. */
export async function restoreFromBin({
  path_to_folder_in_bin,
  admit,
}: {
  path_to_folder_in_bin: ContentPath
  /** Refuses it in the moment when it would be back. */
  admit?: () => Promise<void>
}): Promise<ContentPath> {
  const path_to_type = typeOfBinned(path_to_folder_in_bin)
  const restore = async () => {
    const now = new Date()
    const meta = { ...(await readFolderMeta(path_to_folder_in_bin)), $date_created: now, $date_modified: now }
    await saveMetaAtPath({ relative_path: path_to_folder_in_bin, meta, first: admit })
    const wished = lastSegment(path_to_folder_in_bin)
    const wish = { path_to_type, mode: 'restore', wished } as const
    return placeFolder(getPathToFolder(path_to_folder_in_bin), wish, (to, leave) =>
      leavePlace(path_to_folder_in_bin, to, leave),
    )
  }
  const path_to_folder = await inTurnOfType(path_to_type, restore)
  await moveThumbs(path_to_folder_in_bin, path_to_folder)
  return path_to_folder
}

/** Deletes a folder in a bin for good. */
export async function removeBinFolder({ path_to_folder_in_bin }: { path_to_folder_in_bin: ContentPath }) {
  typeOfBinned(path_to_folder_in_bin) // refuses what lies in none
  await removeTree(getPathToFolder(path_to_folder_in_bin))
  await forgetAll(path_to_folder_in_bin)
}

function typeOfBinned(path_to_folder_in_bin: ContentPath): ContentPath {
  const bin = parentPath(path_to_folder_in_bin)
  if (lastSegment(bin) !== binName()) throw new CodedError('invalid_path', 'This folder is not in a bin')
  return parentPath(bin)
}

async function forgetAll(path_to_folder: ContentPath) {
  forgetTree(path_to_folder)
  await mediaMaker.removeFolderThumbs({ path_to_folder })
}
