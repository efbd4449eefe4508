import { lastSegment, parentPath } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { moveFolderArchives } from '../files/archives.ts'
import { mediaMaker } from '../media-maker.ts'
import { saveMetaAtPath } from '../meta-file.ts'
import { getPathToFolder } from '../paths.ts'
import { protectPassword } from '../records/fields.ts'
import { forgetTree } from '../records/forget.ts'
import { inTurnOfFolder, inTurnOfType } from '../records/turns.ts'
import { cleanFields, demandSameKind, demandShortRecord } from './fields.ts'
import { departure, type Leave } from './follow.ts'
import { placeFolder } from './place.ts'
import { readFolderMeta } from './read.ts'
import { mkdirOfType } from './slugs.ts'

/**
 * Takes a folder, with everything in it and the earlier versions of its texts, to the same type of another
 * folder, and answers with its new path. It keeps its slug if that is free there.
 */
export async function moveFolder({
  path_to_folder,
  path_to_destination_type,
  new_meta = {},
  admit,
  arrange,
}: {
  path_to_folder: ContentPath
  path_to_destination_type: ContentPath
  new_meta?: Fields
  /** Refuses the move as it begins: others may be at work in the folder for a while. */
  admit?: () => Promise<void>
  /** Fits what is in it to the new place, before anybody gets there. */
  arrange?: (moved: ContentPath) => Promise<void>
}): Promise<ContentPath> {
  dev.logfunction({ path_to_folder, path_to_destination_type })
  const path_to_type = parentPath(path_to_folder)
  demandSameKind(path_to_type, path_to_destination_type)

  await mkdirOfType(path_to_destination_type)
  const move = (leave: Leave) =>
    inTurnOfFolder(path_to_folder, async () => {
      await admit?.()
      const stored = await readFolderMeta(path_to_folder)
      const fields = await cleanFields({
        meta: new_meta,
        path_to_type: path_to_destination_type,
        context: 'update',
      })
      const meta = {
        ...stored,
        ...(await protectPassword(fields)),
        $date_modified: new Date(),
      }
      demandShortRecord(path_to_destination_type, meta, stored)
      await saveMetaAtPath({ relative_path: path_to_folder, meta })
      const wished = lastSegment(path_to_folder)
      const wish = { path_to_type: path_to_destination_type, mode: 'move', wished } as const
      const leaveWithArchives: Leave = (moved, go) =>
        leave(moved, async () => {
          await go()
          await moveFolderArchives({ path_to_folder, path_to_destination_folder: moved! })
        })
      const moved = await placeFolder(getPathToFolder(path_to_folder), wish, leaveWithArchives)
      await moveThumbs(path_to_folder, moved)
      await arrange?.(moved)
      return moved
    })
  return departure(path_to_folder, (leave) =>
    inTurnOfBoth([path_to_type, path_to_destination_type], () => move(leave)),
  )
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
