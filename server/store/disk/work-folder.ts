import { randomBytes, randomInt } from 'node:crypto'
import { readlinkSync } from 'node:fs'
import { mkdir, readdir, stat } from 'node:fs/promises'
import { hostname } from 'node:os'
import path from 'node:path'
import { dev } from '../../log/dev-log.ts'
import { runtime } from '../../runtime.ts'
import { getCacheFolder } from '../../user-folders.ts'
import { discard, rm } from './patience.ts'
import { testWriteFileInFolder } from './write-probe.ts'

const hour = 3_600_000
const largest_age = 24 * hour
let timer: NodeJS.Timeout | undefined

/** Containers may share a name, and see nothing of each other's processes. */
export const machine = `${hostname()}-${processSpace()}`

function processSpace(): string {
  try {
    return readlinkSync('/proc/self/ns/pid').replace(/\D/g, '')
  } catch {
    return '' // only Linux has them
  }
}

/**
 * Makes the work folder of this process. Servers of one user share the folder above it, sometimes from several machines,
 * so each has its own, named after its process and machine.
 */
async function init() {
  const shared = path.join(getCacheFolder(), 'tresk_cache')
  const own = path.join(shared, `${process.pid}-${machine}-${randomBytes(4).toString('hex')}`)
  try {
    await testWriteFileInFolder(own)
  } catch (error) {
    dev.error('-> failed to write to cache folder', error)
    throw error
  }
  dev.logverbose('Cache folder set to', own)
  runtime.pathToCache = own
  timer = setInterval(cleanupCache, hour).unref()
  await cleanupCache()
}

/**
 * Removes what has lain about for a day in our folder, and whole folders that ended processes left: of this machine at
 * once, while nobody knows what runs on another.
 */
async function cleanupCache() {
  dev.logfunction('Will clean up cache')
  const own = runtime.pathToCache
  if (!own) return
  try {
    await removeOver(own, (_name, is_old) => is_old)
    const isLeft = (name: string, is_old: boolean) =>
      name !== path.basename(own) && !isInUse(name) && (is_old || machineOf(name) === machine)
    await removeOver(path.dirname(own), isLeft)
    dev.logverbose('Cache cleanup completed')
  } catch (error) {
    dev.error('Error during cache cleanup:', error)
  }
}

const machineOf = (name: string) => /^\d+-(.*)-\w+$/.exec(name)?.[1]

async function removeOver(folder: string, isOver: (name: string, is_old: boolean) => boolean) {
  for (const name of await readdir(folder)) {
    const entry = path.join(folder, name)
    const { mtimeMs } = await stat(entry)
    if (!isOver(name, Date.now() - mtimeMs > largest_age)) continue
    await rm(entry, { recursive: true, force: true })
    dev.logverbose(`Removed old cache file: ${name}`)
  }
}

function isInUse(name: string): boolean {
  const pid = parseInt(name)
  if (!pid || pid === process.pid) return false
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

async function onExit() {
  dev.logverbose('Stopping cache cleanup interval and cleaning up...')
  clearInterval(timer)
  if (!runtime.pathToCache) return
  dev.logverbose('Cleaning up cache...')
  await discard(runtime.pathToCache)
  dev.logverbose('Cache cleanup completed')
}

export const cacheManager = { init, cleanupCache, onExit }

export const getPathToCache = (...pieces: string[]) => path.join(runtime.pathToCache, ...pieces)

export function createUniqueName(prefix = 'prefix'): string {
  const three = randomInt(36 ** 3)
    .toString(36)
    .padStart(3, '0')
  return `${prefix}_${Date.now()}-${three}`
}

/** Makes a new folder in the work folder and answers with its absolute path. */
export async function createUniqueFolderInCache(prefix = 'folder'): Promise<string> {
  const full_path = getPathToCache(createUniqueName(prefix))
  const is_new = await mkdir(full_path, { recursive: true })
  return is_new ? full_path : createUniqueFolderInCache(prefix)
}

/** An absolute path for one new file in a new folder of its own; the file itself is the caller's to make. */
export async function createUniqueFilenameInCache(ext?: string): Promise<string> {
  return path.join(await createUniqueFolderInCache(), ext ? `document.${ext}` : 'document')
}
