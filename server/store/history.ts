import { createReadStream } from 'node:fs'
import { appendFile, stat, writeFile } from 'node:fs/promises'
import { buffer } from 'node:stream/consumers'
import type { ContentPath, Fields } from '#common/records.ts'
import { hasRoomForMore } from './disk/free-space.ts'
import { placeForLong, withLongTexts } from './disk/long-texts.ts'
import { discard, patiently } from './disk/patience.ts'
import { giveWay } from './disk/slices.ts'
import { getPathToUserContent } from './paths.ts'
import { readJSON } from './transfer/json.ts'

export const META_ARCHIVE_FILENAME = 'meta_archive.jsonl'

const left_out = new Set([
  '$path',
  '$date_created',
  '$date_modified',
  '$cover',
  '$files',
  '$preview',
  '$archives',
  '$infos',
  // each picture of an animation would write the whole list again
  'images_list',
])
const secret = new Set(['$password', 'general_password', 'signup_password'])

export type HistoryEntry = { ts: string; author: ContentPath | '' } & (
  { event: 'created'; fields: Fields } | { event: 'updated'; field: string; value: unknown }
)

/** The fields that a history keeps; of secrets only that they were set. */
const remembered = (meta: Fields): [name: string, value: unknown][] =>
  Object.entries(meta)
    .filter(([name]) => !left_out.has(name))
    .map(([name, value]) => [name, secret.has(name) ? null : value])

export async function appendCreated(creation: {
  path_to_folder: ContentPath
  meta: Fields
  author_path?: ContentPath
}) {
  const fields = Object.fromEntries(remembered(creation.meta))
  if (Object.keys(fields).length > 0) await append(creation, [{ event: 'created', fields }])
}

export async function appendUpdated(update: {
  path_to_folder: ContentPath
  data: Fields
  author_path?: ContentPath
}) {
  const changes = remembered(update.data).map(([field, value]) => ({ event: 'updated', field, value }))
  if (changes.length > 0) await append(update, changes)
}

/** All lines are written at once. The file comes with its first line, its folder doesn't: that one may be gone. */
async function append(
  { path_to_folder, author_path }: { path_to_folder: ContentPath; author_path?: ContentPath },
  events: Fields[],
) {
  if (!(await hasRoomForMore(getPathToUserContent()))) return
  const ts = new Date().toISOString()
  const lines = events.map((event) => JSON.stringify({ ts, ...event, author: author_path ?? '' }) + '\n')
  const full_path = getPathToUserContent(path_to_folder, META_ARCHIVE_FILENAME)
  await patiently(() => appendFile(full_path, lines.join('')))
}

/** Of longer histories, the end is read: so many bytes, and changes. */
const longest_read = 16_000_000
const most_read = 20_000

/** The history of a folder, oldest first; a line that can't be read is left out. */
export async function getEntries({
  path_to_folder,
}: {
  path_to_folder: ContentPath
}): Promise<HistoryEntry[]> {
  return readEntries(getPathToUserContent(path_to_folder, META_ARCHIVE_FILENAME)).catch(() => [])
}

async function readEntries(full_path: string): Promise<HistoryEntry[]> {
  const { size } = await stat(full_path)
  await placeForLong(size)
  const start = Math.max(0, size - longest_read)
  const text = (await buffer(createReadStream(full_path, { start }))).toString()
  const entries: HistoryEntry[] = []
  for (const [place, line] of text.split('\n').slice(-most_read).entries()) {
    if (place % 100 === 0) await giveWay()
    try {
      const entry = readJSON(Buffer.from(line)) as HistoryEntry
      if (typeof entry.ts === 'string') entries.push(entry)
    } catch {
      // it broke off, or somebody changed it
    }
  }
  return entries
}

/** Takes the authors from a history that could name anybody. It may take hundreds of megabytes. */
export const forgetAuthors = (full_path: string) =>
  withLongTexts(async () => {
    const entries = await readEntries(full_path).catch(() => [])
    await discard(full_path)
    const lines = entries.map((entry) => `${JSON.stringify({ ...entry, author: '' })}\n`)
    if (lines.length > 0) await writeFile(full_path, lines.join(''))
  })
