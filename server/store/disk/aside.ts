import { randomBytes } from 'node:crypto'
import fs, { constants, createWriteStream } from 'node:fs'
import { chmod, copyFile, link, open, stat, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { codeOf } from '#common/errors.ts'
import { demandRoom } from './free-space.ts'
import { discard, patiently, rename } from './patience.ts'
import { limited } from './queues.ts'

/** What is still being made lies beside its place under such a name; the bin purge removes what a crash left. */
const ASIDE = '.aside-'
const OF_THIS_RUN = `${ASIDE}${randomBytes(4).toString('hex')}-`

export const isAside = (name: string) => name.startsWith(ASIDE)

/** Nobody will finish it: its server ended. */
export const wasAbandoned = (name: string) => isAside(name) && !name.startsWith(OF_THIS_RUN)

export const asideIn = (full_path_to_folder: string) =>
  path.join(full_path_to_folder, OF_THIS_RUN + randomBytes(8).toString('hex'))

/** Replaces a file whole: whatever happens, its readers find the old content or the new. */
export async function writeWhole(full_path: string, content: string | Uint8Array): Promise<void> {
  const aside = asideIn(path.dirname(full_path))
  try {
    await writeFlushed(aside, content)
    await rename(aside, full_path)
  } catch (error) {
    await discard(aside)
    throw error
  }
}

async function writeFlushed(full_path: string, content: string | Uint8Array) {
  const file = await open(full_path, 'wx')
  try {
    await file.writeFile(content)
    await flush(file)
  } finally {
    await file.close()
  }
}

/** Adds to the end of a file. */
export async function appendFlushed(full_path: string, text: string): Promise<void> {
  const file = await patiently(() => open(full_path, 'a'))
  try {
    await file.writeFile(text)
    await flush(file)
  } finally {
    await file.close()
  }
}

/** Some network drives know nothing of it, or not from whoever only reads. A full disk or a broken one still fails. */
const knowsNoFlush = (error: unknown) =>
  ['EACCES', 'EBADF', 'EINVAL', 'ENOSYS', 'ENOTSUP', 'EPERM'].includes(codeOf(error))

export async function flush(file: FileHandle) {
  await file.sync().catch((error) => {
    if (!knowsNoFlush(error)) throw error
  })
}

const patient_fs = {
  ...fs,
  fsync: (file: number, done: fs.NoParamCallback) =>
    fs.fsync(file, (error) => done(knowsNoFlush(error) ? null : error)),
}

/** Films are received and sent in larger pieces than usual: most of the work is done once a piece. */
export const LARGE_PIECE = 262_144

/** What is written to it is on the disk once it has ended. */
export const flushedStream = (full_path: string, flags = 'wx') =>
  createWriteStream(full_path, { flags, flush: true, highWaterMark: LARGE_PIECE, fs: patient_fs })

/** Copies a file to a place where nothing lies yet, and sees it safely on the disk. */
export async function copyFlushed(source: string, destination: string): Promise<void> {
  await patiently(() => copyFile(source, destination, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE))
  // A photo from a camera may forbid writing, and Windows flushes only what is open for it.
  const is_windows = process.platform === 'win32'
  if (is_windows) await patiently(() => chmod(destination, 0o666))
  const file = await patiently(() => open(destination, is_windows ? 'r+' : 'r'))
  await flush(file).finally(() => file.close())
}

/** The same, unless it would take the room that must stay free. */
export async function copyIfRoom(source: string, destination: string): Promise<void> {
  await demandRoom(path.dirname(destination), (await stat(source)).size)
  await copyFlushed(source, destination)
}

/** As many as Node.js has by default. */
export const threads = Number(process.env.UV_THREADPOOL_SIZE) || 4

/**
 * For what people copy or unpack, dozens of films at once: each keeps one of the threads that read and save for everybody.
 * Not to be called where others wait for the end.
 */
export const copying = limited(threads / 2)

export const copyInTurn: typeof copyFlushed = (source, destination) =>
  copying(() => copyIfRoom(source, destination))

/**
 * Gives a file that is about to leave its place a second one, without copying it where the disk allows. One that has two
 * already is copied, if there is room: they share their dates, by which a removed file is known.
 */
export async function linkOrCopy(source: string, destination: string): Promise<void> {
  const { nlink: places } = await stat(source)
  if (places > 1) return copyIfRoom(source, destination)
  try {
    return await link(source, destination)
  } catch (error) {
    if (['ENOENT', 'EEXIST'].includes(codeOf(error))) throw error
  }
  await copyFlushed(source, destination)
}
