import { stat } from 'node:fs/promises'
import path from 'node:path'
import { codeOf } from '#common/errors.ts'
import { joinPath, lastSegment, parentPath } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { rm } from '../disk/patience.ts'
import { endArrival, noteArrival } from '../disk/removed.ts'
import { copyingTrees, copyTree, type CopyFile } from '../disk/tree.ts'
import { fitted, type Fit } from '../files/fit.ts'
import { mediaMaker } from '../media-maker.ts'
import { FOLDER_META, storeContent } from '../meta-file.ts'
import { getPathToFolder } from '../paths.ts'
import { protectPassword } from '../records/fields.ts'
import { forgetTree } from '../records/forget.ts'
import { inTurnOfFolder, inTurnOfType } from '../records/turns.ts'
import { bringChanges } from './departures.ts'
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

/** Those of the folder's files that are others at its new place, aside until it is there. */
interface Changes {
  path: ContentPath
  write: (at_once: boolean) => Promise<void>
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
  const { path_to_folder, path_to_destination_type } = move
  dev.logfunction({ path_to_folder, path_to_destination_type })
  demandSameKind(parentPath(path_to_folder), path_to_destination_type)
  const { stay } = followFolders()
  const new_meta = await protectPassword(move.new_meta ?? {})
  const go = (changes?: Changes) =>
    stay(path_to_destination_type, (path_to_type) => moveInTurn({ ...move, new_meta }, path_to_type, changes))
  if (!fit) return go()

  // a taken title is known before the long work
  await cleanFields({ meta: new_meta, path_to_type: path_to_destination_type, context: 'update' })
  return withFolderAside(path_to_destination_type, async (aside) => {
    /** By the place of each file that was looked at: what tells whether it has been written since. */
    const known = new Map<string, string>()
    const changes: Changes = {
      path: joinPath(path_to_destination_type.split('/')[0]!, path.basename(aside)),
      write(at_once) {
        // it may have had to change when this was asked before
        const leaveOut = (_file: string, place: string) => rm(place, { force: true })
        const fitFile = fitted(fit, leaveOut, at_once)
        const copy: CopyFile = async (file, place) => {
          const { ino, size, ctimeMs } = await stat(file)
          const stamp = `${ino} ${size} ${ctimeMs}`
          // nobody has written it since, and others would wait for hundreds of long texts
          if (known.get(place) === stamp) return
          await fitFile(file, place)
          known.set(place, stamp)
        }
        return copyTree(getPathToFolder(path_to_folder), aside, { copy })
      },
    }
    for (;;) {
      // what takes long is done before others wait
      await copyingTrees(() => changes.write(false))
      try {
        return await go(changes)
      } catch (error) {
        if (codeOf(error) !== 'changed_meanwhile') throw error
      }
    }
  })
}

async function moveInTurn(
  { path_to_folder, new_meta = {}, admit }: Move,
  path_to_type: ContentPath,
  changes?: Changes,
): Promise<ContentPath> {
  const full_path = getPathToFolder(path_to_folder)
  const move = (leave: Leave) =>
    inTurnOfFolder(path_to_folder, async () => {
      await changes?.write(true)
      const stored = await readFolderMeta(path_to_folder)
      const fields = await cleanFields({ meta: new_meta, path_to_type, context: 'update' })
      const meta = { ...stored, ...fields, $date_modified: new Date() }
      demandShortRecord(path_to_type, meta, stored)
      const first = async () => admit?.(path_to_type)
      await storeContent({ full_path: path.join(full_path, FOLDER_META), meta, first })
      const wish = { path_to_type, mode: 'move', wished: lastSegment(path_to_folder) } as const
      const moved = await placeFolder(full_path, wish, leave)
      await moveThumbs(path_to_folder, moved)
      return moved
    })
  await mkdirOfType(path_to_type)
  const types: [ContentPath, ContentPath] = [parentPath(path_to_folder), path_to_type]
  if (!changes) return departure(path_to_folder, (leave) => inTurnOfBoth(types, () => move(leave)))
  return departure(path_to_folder, async (leave) => {
    let destination = ''
    const leaveUnseen: Leave = (to, go) => {
      destination = getPathToFolder(to!)
      noteArrival(destination)
      return leave(to, go, changes.path)
    }
    try {
      const moved = await inTurnOfBoth(types, () => move(leaveUnseen))
      // there may be thousands, and only who wants this folder waits for them
      await bringChanges(moved, changes.path)
      forgetTree(moved)
      return moved
    } finally {
      endArrival(destination)
    }
  })
}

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
