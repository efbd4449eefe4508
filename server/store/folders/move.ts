import { mkdir, readdir, utimes } from 'node:fs/promises'
import path from 'node:path'
import { codeOf, unless } from '#common/errors.ts'
import { joinPath, lastSegment, parentPath } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { linkOrCopy } from '../disk/aside.ts'
import { currentCopy } from '../disk/current-copy.ts'
import { MOMENT_MS, rename } from '../disk/patience.ts'
import { removeTree } from '../disk/tree.ts'
import { moveFolderArchives } from '../files/archives.ts'
import { fitted, type Fit } from '../files/fit.ts'
import { mediaMaker } from '../media-maker.ts'
import { FOLDER_META, storeContent } from '../meta-file.ts'
import { binOf, getPathToFolder, getPathToType } from '../paths.ts'
import { protectPassword } from '../records/fields.ts'
import { forgetTree } from '../records/forget.ts'
import { caseless, firstFree } from '../records/names.ts'
import { inTurnOfFolder, inTurnOfType } from '../records/turns.ts'
import { cleanFields, demandSameKind, demandShortRecord } from './fields.ts'
import { departure, followFolders, type Leave } from './follow.ts'
import { placeFolder, withFolderAside } from './place.ts'
import { readFolderMeta } from './read.ts'
import { mkdirOfType } from './slugs.ts'

interface Move {
  path_to_folder: ContentPath
  path_to_destination_type: ContentPath
  new_meta?: Fields
  /** Refuses the move as it begins: others may be at work in the folder for a while. */
  admit?: (path_to_type: ContentPath) => Promise<void>
}

/** What takes the folder's place, aside until then. */
interface Copy {
  full_path: string
  /** Brings what people have done in the folder since the last time. */
  update: (full_path_to_folder: string, at_once?: boolean) => Promise<void>
}

/**
 * Takes a folder, with everything in it and the earlier versions of its texts, to the same type of another
 * folder, and answers with its new path. It keeps its slug if that is free there.
 */
export async function moveFolder({
  fit,
  ...move
}: Move & {
  /** What must change in its files where it goes. */
  fit?: Fit
}): Promise<ContentPath> {
  const { path_to_folder, path_to_destination_type, new_meta = {} } = move
  dev.logfunction({ path_to_folder, path_to_destination_type })
  demandSameKind(parentPath(path_to_folder), path_to_destination_type)
  const { stay } = followFolders()
  const go = (copy?: Copy) =>
    stay(path_to_destination_type, (path_to_type) => moveInTurn(move, path_to_type, copy))
  if (!fit) return go()

  // a taken title is known before the long work
  await cleanFields({ meta: new_meta, path_to_type: path_to_destination_type, context: 'update' })
  return withFolderAside(path_to_destination_type, async (aside) => {
    const update = currentCopy(aside)
    const copy: Copy = {
      full_path: aside,
      update: (full_path, at_once) => update(full_path, fitted(fit, linkOrCopy, at_once)),
    }
    for (;;) {
      await copy.update(getPathToFolder(path_to_folder))
      try {
        return await go(copy)
      } catch (error) {
        if (codeOf(error) !== 'changed_meanwhile') throw error
      }
    }
  })
}

/** Moves the folder itself, or has a copy take its place that holds what it is to hold there. */
async function moveInTurn(
  { path_to_folder, new_meta = {}, admit }: Move,
  path_to_type: ContentPath,
  copy?: Copy,
): Promise<ContentPath> {
  const full_path = getPathToFolder(path_to_folder)
  const move = (leave: Leave) =>
    inTurnOfFolder(path_to_folder, async () => {
      await admit?.(path_to_type)
      await copy?.update(full_path, true)
      const stored = await readFolderMeta(path_to_folder)
      const fields = await cleanFields({ meta: new_meta, path_to_type, context: 'update' })
      const meta = { ...stored, ...(await protectPassword(fields)), $date_modified: new Date() }
      demandShortRecord(path_to_type, meta, stored)
      const going = copy?.full_path ?? full_path
      await storeContent({ full_path: path.join(going, FOLDER_META), meta })
      const waits_in = copy && (await placeToWait(path_to_folder))
      const leaveWithArchives: Leave = (moved, go) => {
        const goWithArchives = async () => {
          await (copy ? replace(full_path, { copy, go, waits_in: getPathToFolder(waits_in!) }) : go())
          await moveFolderArchives({ path_to_folder, path_to_destination_folder: moved! })
        }
        return leave(moved, goWithArchives, waits_in)
      }
      const wish = { path_to_type, mode: 'move', wished: lastSegment(path_to_folder) } as const
      const moved = await placeFolder(going, wish, leaveWithArchives)
      await moveThumbs(path_to_folder, moved)
      if (waits_in) await removeFormer(getPathToFolder(waits_in))
      return moved
    })
  await mkdirOfType(path_to_type)
  return departure(path_to_folder, (leave) =>
    inTurnOfBoth([parentPath(path_to_folder), path_to_type], () => move(leave)),
  )
}

/** A free place in the bin, where people find the folder should it ever stay there. */
async function placeToWait(path_to_folder: ContentPath): Promise<ContentPath> {
  const bin = binOf(parentPath(path_to_folder))
  await mkdir(getPathToType(bin)).catch(unless('EEXIST'))
  const taken = new Set((await readdir(getPathToType(bin))).map(caseless))
  return joinPath(
    bin,
    firstFree(lastSegment(path_to_folder), (name) => taken.has(caseless(name))),
  )
}

/** Nobody writes in the folder any more while the last changes are copied, or some would be lost. */
async function replace(
  full_path: string,
  { copy, go, waits_in }: { copy: Copy; go: () => Promise<void>; waits_in: string },
) {
  const now = new Date()
  // the purge of bins goes by age
  await utimes(full_path, now, now)
  await rename(full_path, waits_in, MOMENT_MS)
  try {
    await copy.update(waits_in, true)
    await go()
  } catch (error) {
    await rename(waits_in, full_path)
    throw error
  }
}

/** Never fails: the copy has its place by then. */
const removeFormer = (full_path: string) =>
  removeTree(full_path).catch((error) => dev.error('This was left in the bin:', full_path, error))

/** In one order for everybody, or two opposite moves would wait for each other. */
function inTurnOfBoth<T>(types: [ContentPath, ContentPath], job: () => Promise<T>) {
  const [first, second] = types.sort() as [ContentPath, ContentPath]
  return inTurnOfType(first, () => inTurnOfType(second, job))
}

/** Takes along what was made from a folder that has moved, and forgets what is known of both places. */
export async function moveThumbs(
  path_to_source_folder: ContentPath,
  path_to_destination_folder: ContentPath,
) {
  await mediaMaker
    .moveThumbFolder({ path_to_source_folder, path_to_destination_folder })
    .catch((error) => dev.error('The thumbnails will be made again, since they could not be moved', error))
  forgetTree(path_to_source_folder)
  forgetTree(path_to_destination_folder)
}
