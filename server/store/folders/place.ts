import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { joinPath } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { notices } from '../../notices.ts'
import { asideIn } from '../disk/aside.ts'
import { demandRoom, HALF_OF_IT } from '../disk/free-space.ts'
import { discard, MOMENT_MS, rename } from '../disk/patience.ts'
import { removeFolderArchives } from '../files/archives.ts'
import { mediaMaker } from '../media-maker.ts'
import { getPathToFolder, getPathToType } from '../paths.ts'
import { forgetTree } from '../records/forget.ts'
import type { Leave } from './follow.ts'
import { allocateNewFolderSlug, mkdirOfType, type WishedSlug } from './slugs.ts'

/**
 * Makes a new folder aside, out of everybody's sight, and gives back what `work` answers; what is left aside
 * afterwards is removed. So a folder appears whole or not at all.
 */
export async function withFolderAside<T>(
  path_to_type: ContentPath,
  work: (full_path_aside: string) => Promise<T>,
): Promise<T> {
  await mkdirOfType(path_to_type)
  // The outermost type never moves, while a project may move that a publication is being copied in.
  const aside = asideIn(getPathToType(path_to_type.split('/')[0]!))
  await demandRoom(path.dirname(aside), 0, HALF_OF_IT)
  try {
    await mkdir(aside)
    return await work(aside)
  } finally {
    await discard(aside)
  }
}

/** Gives a finished folder its name; to be called in the type's turn. It may `leave` another place for it. */
export async function placeFolder(full_path: string, wish: WishedSlug, leave?: Leave): Promise<ContentPath> {
  const path_to_folder = joinPath(wish.path_to_type, await allocateNewFolderSlug(wish))
  // what a crash left of the folder that had this name before, which others may not have been allowed to open
  await mediaMaker.removeFolderThumbs({ path_to_folder })
  await removeFolderArchives({ path_to_folder })
  const place = () => {
    notices.emit('folderArrives', path_to_folder)
    return rename(full_path, getPathToFolder(path_to_folder), leave && MOMENT_MS)
  }
  await (leave ? leave(path_to_folder, place) : place())
  forgetTree(path_to_folder)
  return path_to_folder
}
