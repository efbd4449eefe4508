import { rm } from 'node:fs/promises'
import path from 'node:path'
import { joinPath, lastSegment, parentPath } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { asideIn, copyFlushed } from '../disk/aside.ts'
import { mediaMaker } from '../media-maker.ts'
import { getPathToFolder, getPathToMedia } from '../paths.ts'
import { validateMeta } from '../records/fields.ts'
import { schemaItemOf } from '../schema.ts'
import { initMeta } from './import.ts'
import { placeMeta, placeWithMedia } from './place.ts'
import { readFileMeta } from './read.ts'
import { removeFileForGood } from './remove.ts'
import { updateFile } from './write.ts'

interface FileCopy {
  path_to_meta: ContentPath
  path_to_destination_folder: ContentPath
  new_meta?: Fields
}

/** Copies a file with its media and answers with the copy's meta file name. */
export const copyFile = (copy: FileCopy) => addCopy(copy, copyFlushed)

export async function addCopy(
  { path_to_meta, path_to_destination_folder, new_meta = {} }: FileCopy,
  bring: typeof copyFlushed,
): Promise<string> {
  const path_to_folder = parentPath(path_to_meta)
  const stored = await readFileMeta(path_to_meta)
  const meta = { ...stored, $date_uploaded: new Date() }
  const destination = { path_to_folder: path_to_destination_folder, wished: lastSegment(path_to_meta) }
  const meta_filename = stored.$media_filename
    ? await addMedia(
        { source: getPathToMedia(path_to_folder, stored.$media_filename), bring },
        { ...destination, wished: stored.$media_filename },
        async (new_filename) => {
          const media_filename = stored.$media_filename!
          await mediaMaker.copyThumbFiles({
            path_to_folder,
            media_filename,
            path_to_destination_folder,
            new_filename,
          })
          return { ...meta, $media_filename: new_filename }
        },
      )
    : await placeMeta(meta, destination)

  const path_to_copy = joinPath(path_to_destination_folder, meta_filename)
  try {
    await updateFile({ path_to_meta: path_to_copy, data: new_meta })
  } catch (error) {
    await removeFileForGood({ path_to_meta: path_to_copy })
    throw error
  }
  return meta_filename
}

/** Adds what a task produced; the produced file stays where it is. */
export async function addFileToFolder({
  full_path_to_file,
  desired_filename,
  path_to_folder,
  additional_meta = {},
}: {
  full_path_to_file: string
  /** A slug; the produced file's extension is added. */
  desired_filename: string
  path_to_folder: ContentPath
  additional_meta?: Fields
}): Promise<string> {
  dev.logfunction({ full_path_to_file, path_to_folder })
  return addMedia(
    { source: full_path_to_file, bring: copyFlushed },
    { path_to_folder, wished: desired_filename + path.extname(full_path_to_file) },
    async (media_filename) => ({
      ...ownWords(path_to_folder, additional_meta),
      ...(await initMeta({
        additional_meta: { ...additional_meta, $date_created: Date.now() },
        media_filename,
      })),
    }),
  )
}

/** What people said of a media follows it into what is made from it. */
function ownWords(path_to_folder: ContentPath, { caption, keywords, fav }: Fields): Fields {
  const declared = schemaItemOf(path_to_folder).$files?.fields ?? {}
  const said = Object.entries({ caption, keywords, fav }).filter(([name]) => name in declared)
  return validateMeta({ fields: declared, new_meta: Object.fromEntries(said), context: 'update' })
}

async function addMedia(
  { source, bring }: { source: string; bring: typeof copyFlushed },
  destination: { path_to_folder: ContentPath; wished: string },
  metaFor: (media_filename: string) => Promise<Fields>,
): Promise<string> {
  const full_path = asideIn(getPathToFolder(destination.path_to_folder))
  try {
    await bring(source, full_path)
    return await placeWithMedia({ full_path, ...destination }, metaFor)
  } finally {
    await rm(full_path, { force: true })
  }
}
