import { existsSync } from 'node:fs'
import path from 'node:path'
import type { Response } from 'express'
import { isWithin, lastSegment, ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { onEndedRights } from '../../live/changed-rights.ts'
import { dev } from '../../log/dev-log.ts'
import { journal } from '../../log/journal.ts'
import { notices } from '../../notices.ts'
import { demandVisit } from '../../rights/allow.ts'
import { Refusal } from '../../rights/refusal.ts'
import { readerOf } from '../../rights/shown.ts'
import { entriesOf } from '../../store/disk/entries.ts'
import { lasting } from '../../store/disk/removed.ts'
import { giveWay } from '../../store/disk/slices.ts'
import { readFileMeta } from '../../store/files/read.ts'
import { fileOfFolder, getPathToFolder, getPathToMedia, getPathToType } from '../../store/paths.ts'
import { hold } from '../../store/transfer/unread.ts'
import { getZipFolderFilename, getZipFolderTypeFilename } from '../../store/transfer/zip.ts'
import { errorRecord, logFailure, named, type Action } from '../handling/action.ts'
import { readableBy } from './readable.ts'
import { sendArchive, type Entry } from './archive.ts'
import { namesIn } from '../handling/batches.ts'
import { admin, notPrivate } from '../handling/checks.ts'
import type { Call, Check, Handler } from '../handling/router.ts'

interface Download extends Pick<Action, 'event' | 'about' | 'failure'> {
  /** What it takes, also while the archive is sent. */
  check: Check
  prepare: (call: Call) => { filename: string; entries: AsyncIterable<Entry> }
}

export const downloadFolder = download({
  event: 'download_folder',
  check: admin,
  about: named('path_to_folder'),
  failure: ({ place }) => `Failed to download folder ${place.path_to_folder}`,
  prepare: (call) => ({
    filename: getZipFolderFilename(call.place),
    entries: filesIn(
      call,
      getPathToFolder(call.place.path_to_folder),
      `${lastSegment(call.place.path_to_folder)}/`,
    ),
  }),
})

export const downloadFolderType = download({
  event: 'download_folder_type',
  check: admin,
  about: named('path_to_type'),
  failure: ({ place }) => `Failed to download folder type ${place.path_to_type}`,
  prepare(call) {
    const folder = pathToKnownType(call.place.path_to_type)
    if (!folder || !existsSync(folder)) throw new Refusal(404, 'not_found')
    return { filename: getZipFolderTypeFilename(call.place), entries: filesIn(call, folder) }
  },
})

export const downloadSources = download({
  event: 'download_sources',
  check: notPrivate,
  about: named('path_to_folder'),
  failure: ({ place }) => `Failed to download sources ${place.path_to_folder}`,
  prepare({ place, body }) {
    const isText = (name: unknown): name is string => typeof name === 'string' && !/[/\\]/.test(name)
    const names = namesIn(body.meta_filenames, 100, isText, 'invalid_meta_filenames', 'too_many_files')
    return { filename: 'sources.zip', entries: mediasOf(place.path_to_folder, names) }
  },
})

/** Whoever receives slowly would get what others write long after they were thrown out. */
const under_way = new Map<Response, { source: ContentPath; demand: () => Promise<void> }>()
async function judge(path_to_folder: ContentPath) {
  for (const [response, { source, demand }] of under_way) {
    if (path_to_folder !== ROOT && !isWithin(source, path_to_folder)) continue
    // somebody may have thousands
    await giveWay()
    if (!response.destroyed) await demand().catch(() => response.destroy())
  }
}
onEndedRights('Downloads', judge)
// what is still to be read of a former one would be read in this one
notices.on('folderArrives', (path_to_folder) => {
  for (const [response, { source }] of under_way) if (isWithin(source, path_to_folder)) response.destroy()
})

/** Answers with an archive that is made while it is sent. */
function download({ event, check, about, failure, prepare }: Download): Handler {
  return async (call) => {
    const { response, caller } = call
    // whoever left during the checks has closed already, and would stay among them
    if (response.destroyed) return
    const demand = async () => {
      await demandVisit(caller)
      await check(call)
    }
    // a dozen rooms wait for its end, and Node.js would take that for a leak
    response.setMaxListeners(20)
    under_way.set(response, { source: call.place.path_to_folder, demand })
    response.once('close', () => under_way.delete(response))
    const tell = (outcome: string, details = {}) =>
      journal.log({
        from: 'api2',
        event,
        details: { outcome, ...about(call), ...details, author_path: caller.person ?? '' },
      })
    try {
      const { filename, entries } = prepare(call)
      const reader = await readerOf(caller.person)
      // header lines carry no other letters, and people name folders by hand
      const name = filename.replace(/[^\x20-\x7e]/g, '_')
      response.type('application/zip').set('Content-Disposition', `attachment; filename="${name}"`)
      tell('success')
      await sendArchive(entries, response, readableBy(reader))
    } catch (error) {
      if (error instanceof Refusal) throw error
      tell('error', { error_message: logFailure(failure(call), error) })
      // a connection that breaks tells the client that the archive isn't whole
      if (response.headersSent) response.destroy()
      else {
        response.removeHeader('Content-Disposition')
        response.status(500).type('json').json(errorRecord(error))
      }
    }
  }
}

/** Bytes, besides its letters. */
const room_of_name = 50

export async function* filesIn(call: Call, folder: string, prefix = ''): AsyncGenerator<Entry> {
  const { request, response } = call
  let room = 0
  try {
    await giveWay()
    // thousands may have left before their turn came
    if (response.destroyed) return
    const names = lasting(await entriesOf(folder)).flatMap((entry) =>
      entry.isDirectory() ? `${entry.name}/` : entry.isFile() ? entry.name : [],
    )
    // thousands wait until somebody has read all files before them
    room = names.reduce((sum, { length }) => sum + room_of_name + length, 0)
    hold(request, room)
    for (const name of names) {
      const full_path = path.join(folder, name)
      if (name.endsWith('/')) yield* filesIn(call, full_path, prefix + name)
      else yield { name: prefix + name, full_path }
    }
  } finally {
    hold(request, -room)
  }
}

/** The media of the chosen files; those without one are left out. */
async function* mediasOf(path_to_folder: string, names: string[]): AsyncGenerator<Entry> {
  for (const meta_filename of names) {
    // thousands may begin such a download at once
    await giveWay()
    try {
      const { $media_filename: name } = await readFileMeta(fileOfFolder(path_to_folder, meta_filename))
      if (!name) continue
      const full_path = getPathToMedia(path_to_folder, name)
      if (existsSync(full_path)) yield { name, full_path }
      else dev.logverbose(`Media file missing: ${full_path}`)
    } catch (error) {
      dev.logverbose(`Skipping ${meta_filename}: ${error}`)
    }
  }
}

function pathToKnownType(path_to_type: string): string | undefined {
  try {
    return getPathToType(path_to_type)
  } catch (error) {
    dev.error(`download folder type schema: ${error}`)
    return undefined
  }
}
