import { mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect } from 'vitest'
import type { ContentPath } from '../../common/records.ts'
import { entriesOf, unpackEntry } from '../../server/store/transfer/unzip.ts'
import { listener, type Visitor } from './api.ts'
import type { TestServer } from './server.ts'

interface Place {
  server: TestServer
  admin: Visitor
}

/** Has a publication exported, and answers with the notice of its end. */
export async function endOfExport({ server, admin }: Place, publication: ContentPath, wish: object) {
  const { body } = await admin.post(`${publication}/_export`, { suggested_file_name: 'x', ...wish })
  const { heard, close } = await listener(server.url, [`task_${body.task_id}`], admin.credentials)
  const end = () => heard.find(({ name }) => name === 'taskEnded')?.notice
  await expect.poll(end, { timeout: 110_000 }).toBeTruthy()
  close()
  return end()
}

/** Has a publication exported, and answers with the full path of the file that was made. */
export async function exportPublication(place: Place, publication: ContentPath, wish: object) {
  const { event, message } = await endOfExport(place, publication, wish)
  expect({ event, message }).toMatchObject({ event: 'completed' })
  const { $path, $media_filename } = message.file
  return path.join(place.server.content, path.dirname($path), $media_filename)
}

/** Unpacks an exported page into a folder of its own, whose path it gives. */
export async function unpackPage(archive: string) {
  const folder = await mkdtemp(path.join(tmpdir(), 'tresk-page-'))
  for await (const entry of entriesOf(archive)) await unpackEntry(entry, folder, entry.segments!)
  return folder
}
