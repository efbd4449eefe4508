import type { IncomingMessage } from 'node:http'
import path from 'node:path'
import { lastSegment, parentPath } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { FOLDER_META, saveMetaAtPath, storeContent } from '../meta-file.ts'
import { changedFields, demandKnown, protectPassword } from '../records/fields.ts'
import { forgetFolder } from '../records/forget.ts'
import { inTurnOfFolder, inTurnOfType } from '../records/turns.ts'
import { updateCover } from './cover.ts'
import { cleanFields, demandShortRecord, setsUniqueField } from './fields.ts'
import { placeFolder, withFolderAside } from './place.ts'
import { getFolder, getFolderCover, getFolderPreview, readFolderMeta } from './read.ts'
import { ACCOUNTS, requestedSlug } from './slugs.ts'

/** Makes a folder of the type and answers with its slug. */
export async function createFolder({
  path_to_type,
  data,
  admit,
}: {
  path_to_type: ContentPath
  data: Fields
  /** Refuses the folder in the moment when it would be there. */
  admit?: (path_to_type: ContentPath) => Promise<void>
}): Promise<string> {
  dev.logfunction({ path_to_type, data })
  const { $cover: _given_later, ...given } = await protectPassword(data)
  const create = async () => {
    const fields = await cleanFields({ meta: given, path_to_type })
    const meta = newFolderMeta(fields, path_to_type)
    demandShortRecord(path_to_type, meta)
    const path_to_folder = await withFolderAside(path_to_type, async (aside) => {
      await storeContent({ full_path: path.join(aside, FOLDER_META), meta })
      await admit?.(path_to_type)
      return placeFolder(aside, { path_to_type, mode: 'create', wished: requestedSlug(data.requested_slug) })
    })
    return lastSegment(path_to_folder)
  }
  return inTurnOfType(path_to_type, create)
}

export function newFolderMeta(fields: Fields, path_to_type: ContentPath): Fields {
  const now = new Date()
  const meta = { ...fields, $date_created: now, $date_modified: now, $status: fields.$status || 'private' }
  // whoever made it for somebody else would stay its administrator through each new password
  return path_to_type === ACCOUNTS ? { ...meta, $admins: undefined, $contributors: undefined } : meta
}

/** Fields that server code sets, unchecked; as a function they follow from the stored ones, in the same turn. */
export type AdminFields = Fields | ((stored: Fields) => Fields | Promise<Fields>)

/** Saves the given fields and answers with those that changed. */
export async function updateFolder({
  path_to_folder,
  data = {},
  known,
  admin_meta = {},
  update_cover_req = false,
  admit,
  settle,
}: {
  path_to_folder: ContentPath
  data?: Fields
  /** Marks of the fields from which the change was made. */
  known?: string
  admin_meta?: AdminFields
  /** The request that carries a cover, or true when `data.path_to_meta` names a media to make it from. */
  update_cover_req?: IncomingMessage | boolean
  /** Refuses the change in the moment when it is written, and a cover where it lands. */
  admit?: (path_to_folder: ContentPath) => Promise<void>
  /** Draws the consequences of the change before the next one has its turn. */
  settle?: (changed: Fields) => Promise<void>
}): Promise<Fields> {
  dev.logfunction({ path_to_folder, data })
  const path_to_type = parentPath(path_to_folder)
  const given = await protectPassword(data)

  const save = () =>
    inTurnOfFolder(path_to_folder, async () => {
      const stored = await readFolderMeta(path_to_folder)
      // after that has had its turn, since to compare a long record takes as long
      await demandKnown(known, () => getFolder({ path_to_folder, stored }))
      const fields = await cleanFields({ meta: given, path_to_type, path_to_folder, context: 'update' })
      const meta = {
        ...stored,
        ...fields,
        ...(typeof admin_meta === 'function' ? await admin_meta(stored) : admin_meta),
        $date_modified: new Date(),
      }
      // what the server notes by itself is short, and nobody would learn that it failed
      if (Object.keys(data).length > 0) demandShortRecord(path_to_type, meta, stored)
      const first = async () => admit?.(path_to_folder)
      await saveMetaAtPath({ relative_path: path_to_folder, meta, first })
      forgetFolder(path_to_folder)
      const changed = changedFields(stored, meta)
      await settle?.(changed)
      return changed
    })
  const changed = await (setsUniqueField(path_to_type, data) ? inTurnOfType(path_to_type, save) : save())

  if (changed.$preview) {
    const preview = await getFolderPreview({ path_to_folder, $preview: changed.$preview })
    if (preview) changed.$preview = preview
    else delete changed.$preview
  }
  if (update_cover_req) {
    const req = update_cover_req === true ? undefined : update_cover_req
    const path_now = await updateCover({ path_to_folder, path_to_meta: data.path_to_meta, req, admit })
    changed.$cover = await getFolderCover({ path_to_folder: path_now })
  }
  return changed
}
