import { execFile } from 'node:child_process'
import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import { codeOf } from '#common/errors.ts'
import type { ContentPath } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { getPathToUserContent } from '../paths.ts'
import { limited } from './queues.ts'
import { giveWay } from './slices.ts'

const measuring = limited(4)
const runProgram = promisify(execFile)

/** While a program begins, nothing else moves: each place rests for ten times as long, however many sizes somebody asks for. */
async function askSystem(full_path: string) {
  // most bins come only with the first thing that is removed
  await lstat(full_path)
  return measuring(async () => {
    await giveWay()
    const began = performance.now()
    const measured = runProgram('du', ['-b0d1', '--', full_path], { maxBuffer: 2 ** 26 })
    const [result] = await Promise.all([measured, wait(10 * (performance.now() - began))])
    return result
  })
}

interface Sizes {
  /** Bytes, with everything in it; 0 when there is no such folder. */
  size: number
  /** The same of each folder in it, by its name: a program for each of a thousand would slow everybody. */
  of: Map<string, number>
}

const under_way = new Map<string, Promise<Sizes>>()

/** What a folder takes on the disk. All who ask at once get one answer. */
export async function getSizesIn(...pieces: ContentPath[]): Promise<Sizes> {
  const full_path = getPathToUserContent(...pieces)
  const sizes = under_way.get(full_path) ?? measure(full_path).finally(() => under_way.delete(full_path))
  under_way.set(full_path, sizes)
  return sizes
}

export const getFolderSize = async (...pieces: ContentPath[]) => (await getSizesIn(...pieces)).size

async function measure(full_path: string): Promise<Sizes> {
  const of = new Map<string, number>()
  try {
    // The system's own tool counts a large folder far faster than a walk. Not every system has it, or these options.
    const { stdout } = await askSystem(full_path)
    const lines = stdout.split('\0').filter(Boolean)
    // the last one is about the folder itself
    const size = parseInt(lines.pop() ?? '')
    for (const line of lines) of.set(path.basename(line), parseInt(line))
    if (Number.isFinite(size)) return { size, of }
  } catch {
    // The walk below needs nothing from outside.
  }
  return { size: await walk(full_path, of), of }
}

async function walk(full_path: string, of?: Map<string, number>): Promise<number> {
  let size = 0
  try {
    for (const entry of await readdir(full_path, { withFileTypes: true })) {
      const full_path_to_entry = path.join(full_path, entry.name)
      if (entry.isDirectory()) {
        const held = await walk(full_path_to_entry)
        of?.set(entry.name, held)
        size += held
      } else if (entry.isFile()) size += (await lstat(full_path_to_entry)).size
    }
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') dev.error('Failed to measure', full_path, error)
  }
  return size
}
