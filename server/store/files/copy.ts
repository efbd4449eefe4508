import { stat } from 'node:fs/promises'
import path from 'node:path'
import { lastSegment, parentPath } from '#common/paths.ts'
import type { ContentPath, Fields, FileRecord } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { asideIn, copyFlushed, copyIfRoom, copyInTurn, writeWhole } from '../disk/aside.ts'
import { discard, rename } from '../disk/patience.ts'
import { demandShortRecord } from '../folders/fields.ts'
import { followFolders } from '../folders/follow.ts'
import { mediaMaker } from '../media-maker.ts'
import { getPathToFolder, getPathToMedia, getPathToMeta, getPathToUserContent } from '../paths.ts'
import { protectPassword, validateMeta } from '../records/fields.ts'
import { schemaItemOf } from '../schema.ts'
import { initMeta } from './import.ts'
import { placeMeta, placeWithMedia, type Admit, type MediaPlace } from './place.ts'
import { readFileMeta } from './read.ts'
import { cleanFileFields, textFor } from './write.ts'

interface FileCopy {
  path_to_meta: ContentPath
  path_to_destination_folder: ContentPath
  /** Fields that don't go along. */
  left_out?: string[]
  /** Those that the copy has from the start, with a password in its stored form. */
  new_meta?: Fields
  /** Refuses what may not be added to the folder where it lands. */
  admit?: Admit
}

/** Copies a file with its media and answers with the copy's meta file name. Either folder may move meanwhile. */
export async function copyFile({
  path_to_meta,
  path_to_destination_folder,
  new_meta: given = {},
  ...how
}: FileCopy): Promise<string> {
  const { demandThere, retry, stay } = followFolders()
  // the media that it shows is a copy, too
  const { $content, $media_filename: _of_another, ...new_meta } = await protectPassword(given)
  return retry(path_to_meta, async (path_now) => {
    const stored = await readFileMeta(path_now)
    const { $media_filename: media } = stored
    // Nobody can move a folder while something is put there, so a film is copied to the outermost type, which never moves.
    const aside = asideIn(getPathToUserContent(path_to_destination_folder.split('/')[0]!))
    const bring = (_media: string, place: string) =>
      rename(aside, place).catch(() => copyIfRoom(aside, place)) // a space may lie on another disk
    try {
      if ($content !== undefined) await writeWhole(aside, textFor(media, $content))
      else if (media) await copyInTurn(getPathToMedia(parentPath(path_now), media), aside)
      return await stay(path_to_destination_folder, async (path_to_destination_folder) => {
        demandThere(path_to_meta, path_now)
        await stat(getPathToMeta(path_now)) // what was removed meanwhile isn't copied
        const copy = { path_to_meta: path_now, path_to_destination_folder, new_meta, ...how }
        return addCopy(copy, bring, { stored })
      })
    } finally {
      await discard(aside)
    }
  })
}

/** Adds the same file to a folder, its media brought there as `bring` does. */
export async function addCopy(
  { path_to_meta, path_to_destination_folder, left_out = [], new_meta = {}, admit }: FileCopy,
  bring: typeof copyFlushed,
  { keep_names = false, stored }: { keep_names?: boolean; stored?: FileRecord } = {},
): Promise<string> {
  const path_to_folder = parentPath(path_to_meta)
  const meta_filename = lastSegment(path_to_meta)
  const now = new Date()
  const record = stored ?? (await readFileMeta(path_to_meta))
  const meta = { ...record, $date_uploaded: now, $date_modified: now }
  for (const name of left_out) delete (meta as Fields)[name]
  Object.assign(meta, cleanFileFields(path_to_destination_folder, new_meta))
  demandShortRecord(path_to_destination_folder, meta, record)
  const { $media_filename: media_filename } = meta
  const destination = {
    path_to_folder: path_to_destination_folder,
    admit,
    given_back: keep_names ? [meta_filename, media_filename ?? ''] : [],
  }
  if (!media_filename) {
    // under `a.txt.meta.txt`, it would later stand for the text that a classmate adds there as `a.txt`
    const wished = meta_filename.replaceAll('.', '-').replace(/-meta-txt$/, '.meta.txt')
    return placeMeta(meta, { ...destination, wished })
  }

  return addMedia(
    { source: getPathToMedia(path_to_folder, media_filename), bring },
    { ...destination, wished: media_filename, wished_meta: keep_names ? meta_filename : undefined },
    async (new_filename) => {
      await mediaMaker.copyThumbFiles({
        path_to_folder,
        media_filename,
        path_to_destination_folder,
        new_filename,
      })
      return { ...meta, $media_filename: new_filename }
    },
  )
}

/** Adds what a task produced; the produced file stays where it is. */
export async function addFileToFolder({
  full_path_to_file,
  desired_filename,
  path_to_folder,
  additional_meta = {},
  admit,
}: {
  full_path_to_file: string
  /** A slug; the produced file's extension is added. */
  desired_filename: string
  path_to_folder: ContentPath
  additional_meta?: Fields
  /** Refuses it where it lands. */
  admit?: Admit
}): Promise<string> {
  dev.logfunction({ full_path_to_file, path_to_folder })
  return addMedia(
    { source: full_path_to_file, bring: copyIfRoom },
    { path_to_folder, wished: desired_filename + path.extname(full_path_to_file), admit },
    async (media_filename) => {
      const given = { ...additional_meta, $date_created: Date.now() }
      const meta = {
        ...ownWords(path_to_folder, additional_meta),
        ...(await initMeta({ additional_meta: given, media_filename })),
      }
      demandShortRecord(path_to_folder, meta)
      return meta
    },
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
  destination: Omit<MediaPlace, 'full_path'>,
  metaFor: (media_filename: string) => Promise<Fields>,
): Promise<string> {
  const full_path = asideIn(getPathToFolder(destination.path_to_folder))
  try {
    await bring(source, full_path)
    return await placeWithMedia({ full_path, ...destination }, metaFor)
  } finally {
    await discard(full_path)
  }
}
