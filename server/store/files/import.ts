import type { IncomingMessage } from 'node:http'
import { CodedError, codeOf, full_disk } from '#common/errors.ts'
import { folderAbove, folderLine, ROOT } from '#common/paths.ts'
import { positionOf } from '#common/places.ts'
import type { ContentPath, Fields, FileRecord } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { asideIn } from '../disk/aside.ts'
import { discard } from '../disk/patience.ts'
import { demandShortRecord } from '../folders/fields.ts'
import { followFolders } from '../folders/follow.ts'
import { readFolderMeta } from '../folders/read.ts'
import { mediaMaker } from '../media-maker.ts'
import { getPathToFolder } from '../paths.ts'
import { isMoment } from '../records/copy.ts'
import { isPeople, maskPassword, protectPassword, validateMeta } from '../records/fields.ts'
import { typeByExtension } from '../records/media-types.ts'
import { slug } from '../records/names.ts'
import { schemaItemOf } from '../schema.ts'
import { downloadFileFromUrl } from '../transfer/download.ts'
import { asRecord } from '../transfer/json.ts'
import { admitLink } from '../transfer/links.ts'
import { comesFromNetwork } from '../transfer/network.ts'
import { handleForm } from '../transfer/upload-form.ts'
import { mediaNameFor, placeMeta, placeWithMedia, type Admit } from './place.ts'
import { aMoment } from './read.ts'

/** A request whose JSON body, when it has one, was read before. */
export type ImportRequest = IncomingMessage & { body?: unknown }

interface Import {
  additional_meta: Fields
  /** What arrived, for a file that has a media. */
  received?: { name: string; full_path: string }
}

/**
 * Adds a file: an upload, the file at `url`, or a record of fields alone. A folder that moves meanwhile gets it at its
 * new place.
 */
export async function importFile({
  path_to_folder,
  req,
  admin_meta = {},
  admit,
}: {
  path_to_folder: ContentPath
  req: ImportRequest
  /** Fields that server code sets, whatever the request says. */
  admin_meta?: Fields
  /** Refuses what may not be added to the folder where it lands. */
  admit?: Admit
}): Promise<{ meta: FileRecord; meta_filename: string }> {
  const { fields } = schemaItemOf(path_to_folder).$files ?? {}
  const { pathNow, stay } = followFolders()
  const { additional_meta: given, received } = await receive(path_to_folder, req)
  const additional_meta = { ...given, ...admin_meta }
  try {
    // without the internet, each name takes ten seconds, and a class would wait for one after the other
    if (received && additional_meta.$type === 'url' && comesFromNetwork(req))
      await Promise.race([admitLink(received.full_path), aMoment()])
    if (received && isRecorded(received.name, additional_meta))
      await mediaMaker.indexRecording(received.full_path)
    const kept = await protectPassword(validateMeta({ fields, new_meta: additional_meta }))
    let meta: Fields = {}
    const project = folderAbove(path_to_folder)
    const meta_filename = await stay(path_to_folder, async (path_to_folder) => {
      // a publication that went to another project would show others of the same names
      if (project && 'source_medias' in kept && folderAbove(path_to_folder) !== pathNow(project))
        throw new CodedError('ENOENT', 'It shows medias of the project that this publication has left')
      const metaFor = async (media_filename?: string) => {
        const { full_path } = received ?? {}
        meta = { ...kept, ...(await initMeta({ additional_meta, media_filename, full_path })) }
        demandShortRecord(path_to_folder, meta)
        return meta
      }
      // Whoever looks at the folder would ask for its pictures first, and have them wait behind their own.
      const admitWithThumbs: Admit = async (path_to_folder) => {
        await admit?.(path_to_folder)
        const { $type: media_type, $media_filename } = meta as FileRecord
        const media = { media_type, media_filename: $media_filename!, path_to_folder }
        mediaMaker.makeThumbForMedia(media).catch(() => {})
      }
      const place = { path_to_folder, admit: admitWithThumbs }
      return received
        ? placeWithMedia({ ...received, ...place, wished: mediaNameFor(received.name) }, metaFor)
        : placeRecord(await metaFor(), { path_to_folder, admit }, additional_meta.requested_slug)
    })
    return { meta: maskPassword(meta) as FileRecord, meta_filename }
  } finally {
    if (received) await discard(received.full_path)
  }
}

/** Films from elsewhere stay as they are, and so does WebM, whose length the recorder has written. */
const isRecorded = (name: string, { $origin }: Fields) =>
  ['capture', 'make'].includes(String($origin)) && /\.(mp4|m4a)$/.test(name)

async function receive(path_to_folder: ContentPath, req: ImportRequest): Promise<Import> {
  const body = asRecord(req.body)
  const has_body = Object.keys(body).length > 0
  if (has_body && !body.url) return { additional_meta: body }

  const settings = await readFolderMeta(ROOT)
  const upload_max_file_size_in_mo: number | undefined = settings.upload_max_file_size_in_mo || undefined
  // It arrives in the outermost folder, which never moves.
  const outermost = folderLine(path_to_folder).at(-1)!
  if (has_body) {
    dev.log(`Importing a file downloaded from URL into ${path_to_folder}`)
    const destination_path = asideIn(getPathToFolder(outermost))
    const max_file_size_in_mo = upload_max_file_size_in_mo
    const { filename } = await downloadFileFromUrl({
      url: String(body.url),
      for_network: comesFromNetwork(req),
      destination_path,
      max_file_size_in_mo,
      wanted_by: req.socket,
    })
    return { additional_meta: body, received: { name: filename, full_path: destination_path } }
  }
  try {
    dev.log(`Importing an uploaded file into ${path_to_folder}`)
    const form = await handleForm({ path_to_folder: outermost, req, upload_max_file_size_in_mo })
    return {
      additional_meta: asRecord(form.user_additional_meta),
      received: { name: form.originalFilename, full_path: form.path_to_temp_file },
    }
  } catch (error) {
    if (['upload_aborted', ...full_disk].includes(codeOf(error))) throw error
    if (codeOf(error) === 'file_size_limit_exceeded')
      throw new CodedError('file_size_limit_exceeded', 'File size limit exceeded', {
        upload_max_file_size_in_mo,
      })
    dev.error('Failed to handle form', error)
    throw new CodedError('failed_to_save_file', 'Failed to save file')
  }
}

/** A record without media is named by its moment, which moves on when another one took it. */
function placeRecord(
  meta: Fields,
  place: { path_to_folder: ContentPath; admit?: Admit },
  requested_slug: unknown,
): Promise<string> {
  const start = requested_slug ? slug(requested_slug) : 'infos'
  const time = (meta.$date_uploaded as Date).getTime()
  const named = (_name: string, n: number) => `${start}-${time + n}.meta.txt`
  return placeMeta(meta, { ...place, wished: named('', 0), numbered: named })
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '')

/** The fields that every new file gets, whatever its folder's type. */
export async function initMeta({
  additional_meta,
  media_filename,
  full_path,
}: {
  additional_meta: Fields
  media_filename?: string
  /** Of the media, when the position that a camera wrote into the picture counts. */
  full_path?: string
}): Promise<Fields> {
  const { $date_created, $status, $origin, $authors, $type, $location, $credits, $processing } =
    additional_meta
  const now = new Date()
  const created = new Date($date_created as string | number)
  const meta: Fields = $date_created && isMoment(created) ? { $date_created: created } : {}
  Object.assign(meta, { $date_uploaded: now, $date_modified: now })
  if (media_filename) meta.$media_filename = media_filename
  meta.$status = textOf($status) || 'private'
  if (typeof $origin === 'string') meta.$origin = $origin
  if (Array.isArray($authors) && isPeople($authors)) meta.$authors = $authors
  const type = textOf($type) || (media_filename && typeByExtension(media_filename))
  if (type) meta.$type = type
  if (positionOf($location)) meta.$location = $location
  else if (type === 'image' && full_path) {
    const gps = await mediaMaker.getGPSFromFile(full_path).catch(() => undefined)
    if (gps) meta.$location = gps
  }
  if (textOf($credits)) meta.$credits = $credits
  if (Array.isArray($processing)) meta.$processing = $processing
  return meta
}
