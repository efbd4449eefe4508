import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { open, readFile, stat, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { ZipArchive } from 'archiver'
import type { Response } from 'express'
import { codeOf } from '#common/errors.ts'
import { LARGE_PIECE } from '../../store/disk/aside.ts'
import { limited, lineNow, workFor } from '../../store/disk/queues.ts'
import { giveWay } from '../../store/disk/slices.ts'

export interface Entry {
  /** Its path in the archive. */
  name: string
  full_path: string
}

interface Found extends Entry {
  content?: Buffer
}

/** Gives what is sent of a file that isn't as it lies on the disk: in bytes, since text may take twice the room while it waits. */
type Edit = (full_path: string) => Promise<Buffer | undefined>

/** Sends an archive of the files while it is made. */
export async function sendArchive(entries: AsyncIterable<Entry>, response: Response, edit: Edit) {
  response.flushHeaders()
  const archive = new ZipArchive({ store: true, highWaterMark: LARGE_PIECE })
  const broken = new AbortController()
  const sent = pipeline(archive, response)
  sent.catch((error) => broken.abort(error))

  const add = async (name: string, source: Readable) => {
    const added = once(archive, 'entry', { signal: broken.signal })
    archive.append(source, { name })
    await added
  }
  // by itself: what it has sent would stay in memory until the next one is read
  const addText = async ({ name, full_path, content }: Found) => {
    const text = content ?? (await ifThere(full_path, edit(full_path)))
    // bytes that come in no stream would all be taken at once, however slowly somebody reads
    if (text) await add(name, Readable.from(text))
    return Boolean(text)
  }
  for await (const found of readAhead(entries, edit)) {
    if (!found || (await addText(found))) continue
    const { name, full_path } = found
    const opened = await ifThere(full_path, open(full_path))
    if (!opened) continue
    const pieces = Readable.from(inTurn(opened)).on('error', (error) => broken.abort(error))
    // also closed when the client hangs up in its middle, or before its beginning
    await add(name, pieces).finally(() => pieces.destroy() && opened.close())
  }
  // whoever hangs up now would keep the end of the archive waiting for ever
  await Promise.all([archive.finalize(), sent])
}

/**
 * Each piece is counted through, and thousands may begin a download at once: nobody else would be heard for a minute. It is
 * read once its turn has come, since those that wait would fill the memory.
 */
async function* inTurn(file: FileHandle) {
  const line = lineNow()
  while (true) {
    await workFor(line, giveWay)
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.allocUnsafe(LARGE_PIECE) })
    if (!bytesRead) return
    yield buffer.subarray(0, bytesRead)
  }
}

/** Of hundreds of archives at once, thousands of files would stand before everybody's next one. */
const few = limited(8)

/**
 * Reads the next few small files while those before them are sent: they are in memory until somebody takes them. What is
 * removed meanwhile is left out.
 */
async function* readAhead(entries: AsyncIterable<Entry>, edit: Edit) {
  const next: Promise<Found | void>[] = []
  for await (const entry of entries) {
    const reading = ifThere(
      entry.full_path,
      few(() => read(entry, edit)),
    )
    reading.catch(() => {}) // it fails when its turn comes
    if (next.push(reading) > 8) yield await next.shift()!
  }
  for (const reading of next) yield await reading
}

/** Nothing for a file that was removed. Without a folder that has left whole, the archive would lack too much. */
const ifThere = <Found>(full_path: string, reading: Promise<Found>) =>
  reading.catch((error) => {
    if (codeOf(error) !== 'ENOENT' || !existsSync(path.dirname(full_path))) throw error
  })

async function read({ name, full_path }: Entry, edit: Edit): Promise<Found> {
  // what is long stays on the disk until its turn comes
  if ((await stat(full_path)).size > LARGE_PIECE / 4) return { name, full_path }
  return { name, full_path, content: (await edit(full_path)) ?? (await readFile(full_path)) }
}
