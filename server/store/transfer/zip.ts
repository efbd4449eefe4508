/*
 * Streams what a folder holds, uncompressed, into an archive beside it, and builds names for
 * archives from the app's name, the first number of its version and a path. Packing and writing
 * run at the same time, and a failure of either ends in the same cleanup, so no half-written
 * archive stays behind.
 */
import { createWriteStream } from 'node:fs'
import { dirname } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { ZipArchive } from 'archiver'
import { lastSegment } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { runtime } from '../../runtime.ts'
import { whileThereIsRoom } from '../disk/free-space.ts'
import { discard } from '../disk/patience.ts'

/** Packs what a folder holds into `<folder>.zip` beside it. */
export async function createZIPFromFolder({
  full_path_to_folder,
  signal,
}: {
  full_path_to_folder: string
  /** Ends the work. */
  signal?: AbortSignal
}) {
  const full_path_to_zip = `${full_path_to_folder}.zip`
  const archive = new ZipArchive({ store: true })
  try {
    // A file that vanishes while it is being packed is only a warning to the library.
    archive.on('warning', (warning) => archive.destroy(warning))
    const room = whileThereIsRoom(dirname(full_path_to_zip))
    // The writing starts before anything is added, so the archive is drained while it is packed.
    // Both promises are awaited together below, so that a failure of either one rejects at once.
    const written = pipeline(archive, room, createWriteStream(full_path_to_zip), { signal })
    archive.directory(full_path_to_folder, false)
    await Promise.all([archive.finalize(), written])
    return full_path_to_zip
  } catch (error) {
    await discard(full_path_to_zip)
    dev.error('Failed to create ZIP from folder: ', error)
    throw error
  }
}

export function getZipFolderFilename(folder: { path_to_folder: ContentPath; path_to_type: ContentPath }) {
  return zipName(`${lastSegment(folder.path_to_type)}_${lastSegment(folder.path_to_folder)}`)
}

export function getZipFolderTypeFilename({ path_to_type }: { path_to_type: ContentPath }) {
  // The path 'spaces/atelier' gives 'type_spaces_atelier', and an empty one gives 'type_type'.
  return zipName(`type_${path_to_type.replaceAll('/', '_') || 'type'}`)
}

function zipName(what: string) {
  const { name, version } = runtime.appInfos
  return `${name}_v${version.split('.')[0]}_${what}.zip`
}
