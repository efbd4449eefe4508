import { mkdir } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import { Transform, type Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { Busboy } from '@fastify/busboy'
import { CodedError, codeOf } from '#common/errors.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { asideIn, flushedStream } from '../disk/aside.ts'
import { whileThereIsRoom } from '../disk/free-space.ts'
import { discard } from '../disk/patience.ts'
import { giveWay } from '../disk/slices.ts'
import { getPathToFolder } from '../paths.ts'
import { few_values, readJSON } from './json.ts'
import { countPiece } from './unread.ts'

export const MO = 1_048_576

export interface ReceivedForm {
  /** The name that the client gave; it has not passed any gate. */
  originalFilename: string
  path_to_temp_file: string
  user_additional_meta: Fields
}

/** Receives one file and its fields; the file lies in the destination under a hidden name until it is moved. */
export async function handleForm({
  path_to_folder = '',
  destination_full_folder_path,
  req,
  upload_max_file_size_in_mo = 10_000,
}: {
  path_to_folder?: ContentPath
  destination_full_folder_path?: string
  req: IncomingMessage
  upload_max_file_size_in_mo?: number
}): Promise<ReceivedForm> {
  const folder = destination_full_folder_path ?? getPathToFolder(path_to_folder)
  if (destination_full_folder_path) await mkdir(folder, { recursive: true })
  const path_to_temp_file = asideIn(folder)

  const max_size = upload_max_file_size_in_mo * MO
  const stopped = new AbortController()
  let saving: Promise<void> | undefined
  try {
    const { originalFilename, user_additional_meta } = await readForm(req, max_size, (stream) => {
      const file = flushedStream(path_to_temp_file)
      return (saving = pipeline(stream, whileThereIsRoom(folder), file, { signal: stopped.signal }))
    })
    return { originalFilename, path_to_temp_file, user_additional_meta }
  } catch (error) {
    // thousands may hang up at the same moment
    await giveWay()
    stopped.abort()
    await saving?.catch(() => {})
    await discard(path_to_temp_file)
    if (codeOf(error) === 'file_size_limit_exceeded')
      dev.error(`File size limit exceeded. Maximum file size is ${upload_max_file_size_in_mo} Mo.`)
    throw error
  }
}

const most_parts = 10
/** Bytes. What stands above a part names its file; more would wait in memory, and count as nobody's. */
const headerSize = 5000

/**
 * Thousands of empty parts fit into what arrives at once, and would be read in one go while everybody waits: the form's own
 * limit tells of them only after that.
 */
function withFewParts(req: IncomingMessage) {
  const type = req.headers['content-type'] ?? ''
  const boundary = /^multipart\/.*?;\s*boundary="?([\w'()+,./:=?-]+)/i.exec(type)?.[1]
  if (!boundary) throw new Error('The Content-Type is not that of a form')
  // as it is counted, it is read
  const headers = { 'content-type': `multipart/form-data; boundary="${boundary}"` }
  const beginning = `--${boundary}`
  let parts = 0
  /** Where one may begin that goes on in the next piece. */
  let end: Buffer = Buffer.alloc(0)
  const few = new Transform({
    transform(piece: Buffer, _encoding, done) {
      const seam = Buffer.concat([end, piece.subarray(0, beginning.length - 1)])
      for (const text of [seam, piece])
        for (let at = -1; parts <= most_parts; parts++)
          if ((at = text.indexOf(beginning, at + 1)) === -1) break
      end = (piece.length < beginning.length ? seam : piece).subarray(1 - beginning.length)
      if (parts > most_parts) done(new Error('Too many parts'))
      else done(null, piece)
    },
  })
  return { headers, few }
}

/** Settles with the first outcome. The rest of a refused request is read and dropped, or its answer would be lost. */
async function readForm(req: IncomingMessage, fileSize: number, save: (stream: Readable) => Promise<void>) {
  const { promise: finished, resolve, reject } = Promise.withResolvers<void>()
  const abort = () => req.readableEnded || reject(new CodedError('upload_aborted', 'Upload aborted'))
  let saved: Promise<void> | undefined
  let originalFilename: string | undefined
  let fields: string | undefined

  req.once('close', abort)
  try {
    const { headers, few } = withFewParts(req)
    let is_file = false
    const isPartAFile = (_field?: string, _type?: string, name?: string) => (is_file = name !== undefined)
    const form = new Busboy({ headers, isPartAFile, limits: { files: 1, fields: 1, fileSize, headerSize } })
    form.on('file', (_field, stream, name) => {
      // browsers write quotation marks so
      originalFilename = name?.replaceAll('%22', '"')
      stream.once('limit', () =>
        reject(new CodedError('file_size_limit_exceeded', 'File size limit exceeded')),
      )
      saved = save(stream)
      saved.catch(reject)
    })
    form.on('field', (_name, value) => (fields = value))
    form.on('error', reject)
    form.once('finish', resolve)
    few.on('error', reject)
    req.pipe(few).pipe(form)
    // all but the file waits in memory
    few.on('data', (piece: Buffer) => is_file || countPiece(req, piece))
    // not before somebody awaits it: nobody would hear of it, which ends the process
    if (req.destroyed) abort()
    await finished
    await saved
  } finally {
    req.off('close', abort)
    req.unpipe()
    req.resume()
  }
  if (originalFilename === undefined) throw new Error('No file to parse')
  if (fields === undefined) return { originalFilename, user_additional_meta: {} }
  // a long one takes its time
  await giveWay()
  return { originalFilename, user_additional_meta: readJSON(Buffer.from(fields), few_values) as Fields }
}
