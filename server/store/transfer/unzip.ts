import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { getFileNameLowLevel, openPromise, type Entry } from 'yauzl'
import { codeOf, CodedError, full_disk } from '#common/errors.ts'
import { dev } from '../../log/dev-log.ts'
import { copying, flushedStream } from '../disk/aside.ts'
import { decode } from '../disk/slices.ts'
import { segmentsOfEntry } from '../paths.ts'

const FILE_KIND = 0o170000
const LINK = 0o120000

/** Each is flushed to the disk by itself, while others wait to save something. */
const most_entries = 100_000

export interface ArchiveEntry {
  /** With slashes, as the archive has it; a directory's ends with one. */
  name: string
  /** Nothing for an entry that must not be unpacked: it is a link, or would leave its folder. */
  segments?: string[]
  /** In bytes, once unpacked. */
  size: number
  read: () => Promise<NodeJS.ReadableStream>
}

/**
 * Gives what a ZIP archive holds, one by one: a list of a hundred thousand names takes twenty times the room of such an
 * archive, and somebody may send dozens.
 */
export async function* entriesOf(full_path: string, most = most_entries): AsyncGenerator<ArchiveEntry> {
  // Names are decoded and checked one by one: by itself the library refuses the whole archive for one bad name.
  const archive = await openPromise(full_path, { autoClose: false, decodeStrings: false }).catch(
    refuseDamaged,
  )
  try {
    if (archive.entryCount > Math.min(most, most_entries))
      throw new CodedError('imported_folder_not_valid', `The archive holds ${archive.entryCount} files`)
    for await (const entry of archive.eachEntry()) {
      const name = nameOf(entry)
      const size = entry.uncompressedSize
      const is_link = ((entry.externalFileAttributes >>> 16) & FILE_KIND) === LINK
      const read = () => archive.openReadStreamPromise(entry)
      yield { name, segments: is_link ? undefined : segmentsOfEntry(name), size, read }
    }
  } finally {
    archive.close()
  }
}

/** An archive that is cut off, as after a broken download, fails without a code: trying again won't help. */
function refuseDamaged(error: Error): never {
  if (codeOf(error) !== 'unknown_error') throw error
  throw new CodedError('imported_folder_not_valid', `The archive can't be read: ${error.message}`)
}

const nameOf = (entry: Entry) =>
  getFileNameLowLevel(entry.generalPurposeBitFlag, entry.fileNameRaw, entry.extraFields, false)

export const readEntryText = async (entry: ArchiveEntry) => decode(await buffer(await entry.read()))

/** Unpacks one entry below a folder; one that can't be written is left out, unless the disk is full. */
export async function unpackEntry(entry: ArchiveEntry, full_path_to_folder: string, segments: string[]) {
  const full_path = path.join(full_path_to_folder, ...segments)
  try {
    if (entry.name.endsWith('/')) return void (await mkdir(full_path, { recursive: true }))
    await mkdir(path.dirname(full_path), { recursive: true })
    await copying(async () => pipeline(await entry.read(), flushedStream(full_path, 'w')))
  } catch (error) {
    if (full_disk.includes(codeOf(error))) throw error
    dev.error('Failed to extract', entry.name, error)
  }
}
