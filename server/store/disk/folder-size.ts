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
const measureBy = (flags: string, full_path: string) =>
  measuring(async () => {
    await giveWay()
    const began = performance.now()
    const measured = runProgram('du', [flags, '--', full_path], { maxBuffer: 2 ** 26 })
    const [result] = await Promise.all([measured, wait(10 * (performance.now() - began))])
    return result
  })

const under_way = new Map<string, Promise<number>>()

/** The bytes that a folder takes with everything in it; 0 when there is no such folder. All who ask at once get one answer. */
export async function getFolderSize(...pieces: ContentPath[]): Promise<number> {
  const full_path = getPathToUserContent(...pieces)
  const size = under_way.get(full_path) ?? measure(full_path).finally(() => under_way.delete(full_path))
  under_way.set(full_path, size)
  return size
}

async function measure(full_path: string): Promise<number> {
  try {
    // The system's own tool counts a large folder far faster than a walk. Not every system has it, or this option.
    const { stdout } = await measureBy('-sb', full_path)
    const size = parseInt(stdout)
    if (Number.isFinite(size)) return size
  } catch {
    // The walk below needs nothing from outside.
  }
  return walk(full_path)
}

/**
 * The bytes that a folder takes, and each folder in it by its name. All are counted in one go: a program for each of a
 * thousand would slow everybody.
 */
export async function getSizesIn(
  ...pieces: ContentPath[]
): Promise<{ size: number; of: Map<string, number> }> {
  const full_path = getPathToUserContent(...pieces)
  const of = new Map<string, number>()
  try {
    const { stdout } = await measureBy('-b0d1', full_path)
    const lines = stdout.split('\0').filter(Boolean)
    // the last one is about the folder itself
    const size = parseInt(lines.pop()!)
    for (const line of lines) of.set(path.basename(line), parseInt(line))
    if (Number.isFinite(size)) return { size, of }
  } catch {
    // The walk below needs nothing from outside.
  }
  let size = 0
  for (const entry of await readdir(full_path, { withFileTypes: true }).catch(() => [])) {
    if (!entry.isDirectory()) continue
    of.set(entry.name, await walk(path.join(full_path, entry.name)))
    size += of.get(entry.name)!
  }
  return { size, of }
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
