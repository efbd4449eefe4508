import type { IncomingMessage } from 'node:http'
import { folderLine, parentPath } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { asideIn } from '../disk/aside.ts'
import { discard, rename, rm } from '../disk/patience.ts'
import { readFileMeta } from '../files/read.ts'
import { mediaMaker } from '../media-maker.ts'
import { getPathToFolder, getPathToMedia, getPathToUserContent } from '../paths.ts'
import { forgetFolder } from '../records/forget.ts'
import { isExtensionLosslessImageFormat } from '../records/media-types.ts'
import { inTurnOfFolder } from '../records/turns.ts'
import { schemaItemOf } from '../schema.ts'
import { handleForm } from '../transfer/upload-form.ts'
import { followFolders } from './follow.ts'
import { COVER_FILENAME } from './read.ts'

/**
 * Gives the folder the cover made from a media or an upload; an empty `path_to_meta` takes its cover away. It may move
 * meanwhile: the answer is where it is then.
 */
export async function updateCover({
  path_to_folder,
  path_to_meta,
  req,
  admit,
}: {
  path_to_folder: ContentPath
  path_to_meta?: unknown
  req?: IncomingMessage
  /** Refuses a cover where it lands: a picture may take minutes to arrive. */
  admit?: (path_to_folder: ContentPath) => Promise<void>
}): Promise<ContentPath> {
  if (!schemaItemOf(path_to_folder).$cover) {
    dev.error(`no cover allowed on ${path_to_folder}`)
    return path_to_folder
  }
  const { stay } = followFolders()
  // The new image is complete before the old one goes. It is made in the outermost folder, which never moves.
  const outermost = folderLine(path_to_folder).at(-1)!
  const made = asideIn(getPathToFolder(outermost))
  try {
    if (path_to_meta) await makeFromMedia(String(path_to_meta), made)
    else if (path_to_meta === undefined && req) await makeFromUpload(outermost, req, made)

    const place = async (path_to_folder: ContentPath) => {
      await admit?.(path_to_folder)
      const cover = getPathToUserContent(path_to_folder, COVER_FILENAME)
      if (path_to_meta === '') await rm(cover, { force: true })
      else await rename(made, cover)
      await mediaMaker.removeFolderCover({ path_to_folder })
      forgetFolder(path_to_folder)
      return path_to_folder
    }
    return await stay(path_to_folder, (path) => inTurnOfFolder(path, () => place(path)))
  } finally {
    await discard(made)
  }
}

async function makeFromMedia(path_to_meta: ContentPath, new_path: string) {
  const { $media_filename } = await readFileMeta(path_to_meta)
  const full_path = getPathToMedia(parentPath(path_to_meta), $media_filename)
  await mediaMaker.makeImageFromPath({ full_path, new_path, resolution: 4000, withoutEnlargement: true })
}

async function makeFromUpload(path_to_folder: ContentPath, req: IncomingMessage, new_path: string) {
  const { originalFilename, path_to_temp_file } = await handleForm({ path_to_folder, req })
  try {
    const format = isExtensionLosslessImageFormat(originalFilename) ? 'png' : 'jpeg'
    await mediaMaker.makeImageFromPath({ full_path: path_to_temp_file, new_path, resolution: 2000, format })
  } finally {
    await discard(path_to_temp_file)
  }
}
