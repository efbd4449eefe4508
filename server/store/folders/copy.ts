import path from 'node:path'
import { CodedError } from '#common/errors.ts'
import { joinPath, lastSegment, parentPath } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { isPublication } from '#common/rights.ts'
import { dev } from '../../log/dev-log.ts'
import { copyInTurn } from '../disk/aside.ts'
import { rm } from '../disk/patience.ts'
import { copyingTrees, copyTree } from '../disk/tree.ts'
import { fitted, type Fit } from '../files/fit.ts'
import { META_ARCHIVE_FILENAME } from '../history.ts'
import { mediaMaker } from '../media-maker.ts'
import { FOLDER_META, storeContent } from '../meta-file.ts'
import { getPathToFolder } from '../paths.ts'
import { protectPassword } from '../records/fields.ts'
import { forgetTree } from '../records/forget.ts'
import { inTurnOfType } from '../records/turns.ts'
import { binName } from '../schema.ts'
import { cleanFields, demandSameKind, demandShortRecord } from './fields.ts'
import { followFolders } from './follow.ts'
import { placeFolder, withFolderAside } from './place.ts'
import { readFolderMeta } from './read.ts'

/**
 * Copies a folder with everything in it into a type and answers with the copy's path. A move keeps the slug; the
 * source stays in either case.
 */
export async function copyFolder({
  path_to_source_folder,
  path_to_destination_type,
  new_meta = {},
  is_copy_or_move = 'copy',
  finds,
  fit,
  admit,
}: {
  path_to_source_folder: ContentPath
  path_to_destination_type: ContentPath
  new_meta?: Fields
  is_copy_or_move?: 'copy' | 'move'
  /**
   * Whether whoever asked finds a folder in the source. When it is given, the copy holds what they see there: neither bins nor
   * histories nor folders that stay closed to them.
   */
  finds?: (path_to_folder: ContentPath) => Promise<boolean>
  /** What must change in its files where the copy goes. */
  fit?: Fit
  /** Refuses a copy where it lands, and of what has been closed meanwhile. */
  admit?: (path_to_type: ContentPath, path_to_source: ContentPath) => Promise<void>
}): Promise<ContentPath> {
  dev.logfunction({ path_to_source_folder, path_to_destination_type, is_copy_or_move })
  demandSameKind(parentPath(path_to_source_folder), path_to_destination_type)
  const { demandThere, pathNow, retry, stay } = followFolders()
  const meta = await protectPassword(new_meta)
  const clean = (path_to_type: ContentPath) => cleanFields({ meta, path_to_type, context: 'update' })
  let source = path_to_source_folder
  const opened = new Set<string>()
  const takes = async (relative_path: string, is_directory: boolean) => {
    const path = joinPath(source, relative_path)
    const name = lastSegment(path)
    if (!finds) return true
    if (name === binName() || name === META_ARCHIVE_FILENAME) return false
    if (!is_directory || path.split('/').length % 2 !== 0) return true
    opened.add(relative_path)
    return finds(path)
  }
  const made_before = Date.now()
  // A taken title is known before the long copy, and looked for again after it.
  await clean(path_to_destination_type)
  const path_to_copy = await withFolderAside(path_to_destination_type, async (aside) => {
    const copyAll = async (path_now: ContentPath) => {
      source = path_now
      // in another project it names the medias there, and the copy would show others, or none
      if (isPublication(source) && parentPath(source) !== pathNow(parentPath(path_to_source_folder)))
        throw new CodedError('ENOENT', `${path_to_source_folder} has left its project`)
      await rm(aside, { recursive: true })
      await copyTree(getPathToFolder(source), aside, { takes, copy: fit && fitted(fit, copyInTurn) })
      // the copy of one that was closed meanwhile may hold what was written there since
      for (const place of opened)
        if (!(await takes(place, true))) await rm(path.join(aside, place), { recursive: true, force: true })
    }
    // Of a source that moved meanwhile, the copy may lack most.
    await copyingTrees(() => retry(path_to_source_folder, copyAll, { even_if_done: true }))
    const place = async (path_to_type: ContentPath) => {
      const now = new Date()
      demandThere(path_to_source_folder, source)
      // as it is by now: somebody may have been thrown out, or all visitors
      const stored = await readFolderMeta(source)
      const fields = await clean(path_to_type)
      const { $list_of_remixes: _of_the_source, ...inherited } = stored
      const meta = { ...inherited, ...fields, $date_created: now, $date_modified: now }
      demandShortRecord(path_to_type, meta, stored)
      await storeContent({ full_path: path.join(aside, FOLDER_META), meta })
      await admit?.(path_to_type, source)
      return placeFolder(aside, {
        path_to_type,
        mode: is_copy_or_move,
        wished: lastSegment(path_to_source_folder),
      })
    }
    // The copy of a publication goes along when their project moves.
    return stay(path_to_destination_type, (path_to_type) =>
      inTurnOfType(path_to_type, () => place(path_to_type)),
    )
  })
  await copyThumbs({
    path_to_source_folder: source,
    path_to_destination_folder: path_to_copy,
    made_before,
    takes,
  })
  return path_to_copy
}

async function copyThumbs(folders: Parameters<typeof mediaMaker.duplicateThumbFolder>[0]) {
  try {
    await mediaMaker.duplicateThumbFolder(folders)
  } catch (error) {
    dev.error('The thumbnails will be made again, since they could not be copied', error)
  } finally {
    // Somebody may have opened the copy already.
    forgetTree(folders.path_to_destination_folder)
  }
}
