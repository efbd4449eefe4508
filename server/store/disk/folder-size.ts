import { execFile } from 'node:child_process'
import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'
import { promisify } from 'node:util'
import { codeOf } from '#common/errors.ts'
import type { ContentPath } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { getPathToUserContent } from '../paths.ts'
import { limited } from './limited.ts'

const run = promisify(execFile)
const measuring = limited(4)

/** The bytes that a folder takes with everything in it; 0 when there is no such folder. */
export async function getFolderSize(...pieces: ContentPath[]): Promise<number> {
  const full_path = getPathToUserContent(...pieces)
  try {
    // The system's own tool counts a large folder far faster than a walk. Not every system has it, or this option.
    const { stdout } = await measuring(() => run('du', ['-sb', '--', full_path]))
    const size = parseInt(stdout)
    if (Number.isFinite(size)) return size
  } catch {
    // The walk below needs nothing from outside.
  }
  return walk(full_path)
}

async function walk(full_path: string): Promise<number> {
  let size = 0
  try {
    for (const entry of await readdir(full_path, { withFileTypes: true })) {
      const full_path_to_entry = path.join(full_path, entry.name)
      if (entry.isDirectory()) size += await walk(full_path_to_entry)
      else if (entry.isFile()) size += (await lstat(full_path_to_entry)).size
    }
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') dev.error('Failed to measure', full_path, error)
  }
  return size
}
