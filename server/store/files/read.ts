import { statSync } from 'node:fs'
import { setImmediate as nextRound, setTimeout as wait } from 'node:timers/promises'
import { codeOf } from '#common/errors.ts'
import { isChat, joinPath, lastSegment, parentPath, ROOT } from '#common/paths.ts'
import type { ContentPath, FileInfos, FileRecord, Thumbs } from '#common/records.ts'
import { inBackground } from '../../log/background.ts'
import { dev } from '../../log/dev-log.ts'
import { notices } from '../../notices.ts'
import { entriesOf } from '../disk/entries.ts'
import { placeForLong } from '../disk/long-texts.ts'
import { isOutOfReach, reading } from '../disk/out-of-reach.ts'
import { workForOthers } from '../disk/queues.ts'
import { giveWay, sideBySide } from '../disk/slices.ts'
import type { Followed } from '../folders/follow.ts'
import { mediaMaker, type Media } from '../media-maker.ts'
import { readFields } from '../meta-file.ts'
import { getPathToFolder, getPathToMedia, getPathToMeta, isMediaFilename, isMetaFilename } from '../paths.ts'
import { cache, textOf } from '../records/memory.ts'
import { bearable, maskPassword } from '../records/fields.ts'
import { forgetFile } from '../records/forget.ts'
import { hasReadableContent, typeByExtension } from '../records/media-types.ts'
import { schemaItemOf } from '../schema.ts'
import { embedder } from './embed.ts'
import { latePictures, picturesNow } from './late-pictures.ts'
import { addText, addTexts, LONGEST_CONTENT, LONGEST_SHOWN, readShortText } from './texts.ts'

interface Named {
  path_to_meta: ContentPath
}

interface InTime {
  /** Ends the waiting for thumbnails. */
  in_time?: Promise<unknown>
}

/**
 * An answer to a person waits for thumbnails no longer than this. Most are there by then; others, such as pictures of slow
 * web pages, stand behind those that somebody else wants.
 */
export const aMoment = () => wait(5000, undefined, { ref: false })

/**
 * The record of a file with its text and its thumbnails, for those who change nothing in it. Thumbnails that take longer are
 * told later.
 */
export async function getFile({
  in_time = aMoment(),
  ...file
}: Named & InTime): Promise<Readonly<FileRecord>> {
  return addText(withRoomForText(await getWithPictures(file, in_time)), LONGEST_SHOWN)
}

/** A kept record, or what its text can be added to. */
const withRoomForText = (file: Readonly<FileRecord>): FileRecord =>
  hasReadableContent(file.$media_filename ?? '') ? { ...file } : file

/** The same for a file that came into a folder while `folders` were followed: it may have moved along since. */
export const getFileWhereItIs = (
  { retry }: Followed,
  path_to_meta: ContentPath,
): Promise<Readonly<FileRecord>> =>
  retry(path_to_meta, (path_to_meta) => getFile({ path_to_meta }), { even_if_done: true })

/**
 * The record of a file as it is now: thumbnails that are still to be made are told later. Whoever has read what is `stored` waits
 * for no other turn.
 */
export async function getFileNow({
  path_to_meta,
  stored,
}: Named & { stored?: FileRecord }): Promise<Readonly<FileRecord>> {
  return addText(withRoomForText(await cache.look(fileAt(path_to_meta, undefined, undefined, stored))))
}

/** What lists hold of a file: long texts are not there yet. */
export async function getRecord({ path_to_meta }: Named, moment?: Promise<unknown>): Promise<FileRecord> {
  return cache.read(fileAt(path_to_meta, moment))
}

const fileAt = (
  path_to_meta: ContentPath,
  moment?: Promise<unknown>,
  not_before?: Promise<unknown>,
  stored?: FileRecord,
) => ({
  key: path_to_meta,
  fromDisk: () => readFileRecord(path_to_meta, moment, not_before, stored),
})

/** For films that are slow to tell how long they are. All of a list share one, or hundreds would take a minute. */
export const aSecond = () => wait(1000, undefined, { ref: false })

/** The record with all its thumbnails, however long they take, or with those that are there `in_time`. */
export async function getWithPictures(
  { path_to_meta }: Named,
  in_time?: Promise<unknown>,
  moment?: Promise<unknown>,
): Promise<Readonly<FileRecord>> {
  const record = await cache.look(fileAt(path_to_meta, moment))
  if (!('$thumbs' in record) || record.$thumbs !== undefined) return record
  const late = latePictures(path_to_meta)
  await (in_time ? Promise.race([late, in_time]) : late)
  return cache.look(fileAt(path_to_meta))
}

interface Listed extends InTime {
  path_to_folder: ContentPath
  /** For pages that hear of no change afterwards: they get everything they show, thumbnails included. */
  embed_source?: boolean
  /** What others of the same answer leave. */
  room?: ReturnType<typeof roomOfAnswer>
}

/** The records of a folder's files in the order of their names; a damaged one is left out. */
export async function getFiles(listed: Listed): Promise<FileRecord[]> {
  return addTexts(await getRecords(listed), listed.in_time && LONGEST_SHOWN)
}

/** In letters. All pages load the instance or their space, which hold a few pictures themselves. */
const longest_for_all = 200_000

/** The same for those who only look at them. */
export async function lookAtFiles(path_to_folder: ContentPath): Promise<Readonly<FileRecord>[]> {
  const is_for_all = path_to_folder === ROOT || parentPath(path_to_folder) === 'spaces'
  const room = roomOfAnswer(is_for_all ? longest_for_all : undefined)
  // thumbnails would take all cores from the list, which doesn't wait for them
  const listed = Promise.withResolvers<void>()
  const look = async (_path_to_meta: ContentPath, file: Readonly<FileRecord>) => file
  const files = await eachFile(path_to_folder, look, room, listed.promise).finally(listed.resolve)
  if (is_for_all) return files.filter(({ $cant_be_read }) => !$cant_be_read)
  return addTexts(files.map(withRoomForText), LONGEST_SHOWN)
}

/** The same for answers that hold more files, whose texts are added together. */
export function getRecords({
  path_to_folder,
  embed_source = false,
  in_time,
  room,
}: Listed): Promise<FileRecord[]> {
  dev.logfunction({ path_to_folder, embed_source })
  const embedSourceMedias = embedder(in_time)
  const read = async (path_to_meta: ContentPath, file: Readonly<FileRecord>) =>
    embed_source
      ? embedSourceMedias({ meta: await getWithPictures({ path_to_meta }, in_time) })
      : withRoomForText(file)
  return eachFile(path_to_folder, read, room)
}

/** Keeps the place of a file in its list. */
const outOfReach = (path_to_meta: ContentPath): FileRecord => ({
  $path: path_to_meta,
  $type: 'other',
  $media_filename: lastSegment(path_to_meta).replace(/\.meta\.txt$/, ''),
  $cant_be_read: 'cant_be_read_now',
})

/** The length of the records of one answer. Who fills a folder with more must not fill the memory. */
export const roomOfAnswer = (most = LONGEST_CONTENT) => ({ most, left: most })

async function eachFile<File extends Readonly<FileRecord>>(
  path_to_folder: ContentPath,
  read: (path_to_meta: ContentPath, file: Readonly<FileRecord>) => Promise<File>,
  room = roomOfAnswer(),
  not_before?: Promise<unknown>,
) {
  const names = await getMetasInFolder(path_to_folder)
  const moment = aSecond()
  const files = await sideBySide(names, async (name) => {
    const path_to_meta = joinPath(path_to_folder, name)
    try {
      if (room.left < 0) return outOfReach(path_to_meta) as File
      if (!cache.kept(path_to_meta)) await giveWay()
      const file = await cache.look(fileAt(path_to_meta, moment, not_before))
      room.left -= textOf(file).length
      await placeForLong(room.most - room.left)
      return await read(path_to_meta, file)
    } catch (error) {
      if (isOutOfReach(error)) return outOfReach(path_to_meta) as File
      dev.error(`Failed to get file ${name}`, error)
      return undefined
    }
  })
  return files.filter((file) => file !== undefined)
}

export async function getFilesCount({ path_to_folder }: { path_to_folder: ContentPath }): Promise<number> {
  return (await getMetasInFolder(path_to_folder)).length
}

export async function getMetasInFolder(path_to_folder: ContentPath): Promise<string[]> {
  try {
    const entries = await reading(() => entriesOf(getPathToFolder(path_to_folder)))
    return entries
      .filter((entry) => !entry.isDirectory() && isMetaFilename(entry.name))
      .map((entry) => entry.name)
      .sort()
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') throw error
    return []
  }
}

/** The stored fields alone, as they lie on the disk at this moment. Archives may name a media anywhere. */
export async function readFileMeta(path_to_meta: ContentPath): Promise<FileRecord> {
  const meta = (await readFields(getPathToMeta(path_to_meta))) as FileRecord
  if (!isMediaFilename(meta.$media_filename)) delete meta.$media_filename
  if (!meta.$media_filename) Object.assign(meta, mediaByName(path_to_meta))
  // documents are shown in frames, where a page would run: exported, it would be part of the site on which it lies
  if (meta.$type === 'pdf' && typeByExtension(meta.$media_filename ?? '') !== 'pdf') meta.$type = 'other'
  return meta
}

/** Of a record that a full disk or a sync program emptied, or cut off, only the name still tells whose it is. */
function mediaByName(path_to_meta: ContentPath): Partial<FileRecord> {
  const $media_filename = lastSegment(path_to_meta).replace(/\.meta\.txt$/, '')
  const path_to_folder = parentPath(path_to_meta)
  // beside the place's own files may lie a second version of its settings
  if (path_to_folder === ROOT || !$media_filename.includes('.') || !isMediaFilename($media_filename))
    return {}
  const stats = statSync(getPathToMedia(path_to_folder, $media_filename), { throwIfNoEntry: false })
  return stats?.isFile() ? { $media_filename, $type: typeByExtension($media_filename) } : {}
}

async function readFileRecord(
  path_to_meta: ContentPath,
  moment?: Promise<unknown>,
  not_before?: Promise<unknown>,
  stored?: FileRecord,
): Promise<FileRecord> {
  const { fields } = schemaItemOf(path_to_meta).$files ?? {}
  // all who ask for it share one reading
  const meta = stored ?? (await workForOthers(() => readFileMeta(path_to_meta)))
  const file = { ...bearable(maskPassword(meta), fields) }
  file.$path = path_to_meta
  const { $media_filename: media_filename, $type: media_type } = file
  if (!media_filename) return file

  const path_to_folder = parentPath(path_to_meta)
  const media = { media_type, media_filename, path_to_folder }
  if (isChat(path_to_folder) && hasReadableContent(media_filename)) {
    // of thousands of messages nobody asks for more than their words
    const words = await readShortText(file)
    return words === undefined ? file : { ...file, $content: words }
  }
  const [content, thumbs, infos] = await Promise.all([
    readShortText(file),
    media_type && thumbsNow(path_to_meta, { ...media, not_before }),
    infosNow(path_to_meta, media, moment),
  ])
  if (content !== undefined) file.$content = content
  if (media_type && thumbs !== false) file.$thumbs = thumbs
  return withInfos(file, infos)
}

async function readInfos(media: Media) {
  try {
    return await mediaMaker.getInfosForFile(media)
  } catch (error) {
    dev.error(`Failed to read the information of ${media.media_filename}`, error)
    return {}
  }
}

/** One film of 700 kB takes ten seconds to tell how long it is, in which nobody would see its folder: that comes later. */
async function infosNow(
  path_to_meta: ContentPath,
  media: Media,
  moment: Promise<unknown> = aSecond(),
): Promise<FileInfos | undefined> {
  const infos = readInfos(media)
  if (media.media_type !== 'video' && media.media_type !== 'audio') return infos
  const now = await Promise.race([infos, moment.then(() => nextRound(undefined))])
  if (!now) {
    const told = infos.then(($infos) => tellMade(path_to_meta, { $infos }))
    inBackground(`the length of ${path_to_meta}`, told)
  }
  return now
}

async function makeThumbs(media: Media): Promise<Made> {
  try {
    return await mediaMaker.makeThumbForMedia(media)
  } catch (error) {
    dev.error(`Failed to make thumbs for ${media.media_filename}`, error)
    return false
  }
}

type Made = Thumbs | 'no_preview' | false

const thumbsNow = (path_to_meta: ContentPath, media: Media) =>
  picturesNow<Made>(path_to_meta, makeThumbs(media), ($thumbs) => {
    if ($thumbs) tellMade(path_to_meta, { $thumbs })
  })

function tellMade(path_to_meta: ContentPath, changed_data: Partial<FileRecord>) {
  forgetFile(path_to_meta)
  const path_to_folder = parentPath(path_to_meta)
  notices.emit('fileUpdated', path_to_folder, { path_to_folder, path_to_meta, changed_data })
}

/** The position that a camera wrote into its picture stands for the one nobody gave. */
function withInfos(file: FileRecord, told?: FileInfos): FileRecord {
  // one that tells nothing yet is no broken film
  if (!told) return file
  const { gps, ...infos } = told
  if (gps && !file.$location) file.$location = gps
  file.$infos = infos
  return file
}
