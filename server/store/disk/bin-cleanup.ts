import type { Dirent } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { codeOf } from '#common/errors.ts'
import { joinPath, ROOT } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { runtime } from '../../runtime.ts'
import { finishRemoval } from '../files/remove.ts'
import { mediaMaker } from '../media-maker.ts'
import { mayBeSecondMeta } from '../meta-file.ts'
import { binName } from '../schema.ts'
import { isAside, wasAbandoned } from './aside.ts'
import { isClockTrusted, noteDate } from './purge-clock.ts'
import { removedMedia } from './removed.ts'
import { removeTree } from './tree.ts'

const DAY = 86_400_000
const LONGEST_IN_BIN = 30 * DAY
let timer: NodeJS.Timeout | undefined

async function init() {
  timer = setInterval(cleanup, DAY).unref()
  await cleanup()
}

async function cleanup() {
  await noteDate()
  await cleanupBins({ keeps_bins: !isClockTrusted() })
}

function stopCleanupInterval() {
  clearInterval(timer)
  timer = undefined
}

function onExit() {
  dev.logverbose('Stopping bin cleanup interval...')
  stopCleanupInterval()
}

/** Deletes what has been in a bin for more than 30 days, and what a crash left half-made. */
async function cleanupBins({ keeps_bins = false } = {}) {
  if (!runtime.pathToUserContent) return dev.logverbose('Content path not available, skipping bin cleanup')
  const now = Date.now()
  try {
    const types = Object.keys(runtime.settings.schema.$folders ?? {})
    const roots = types.length > 0 ? types : ['']
    const bins: string[] = []
    const entries = await entriesOf(runtime.pathToUserContent, 'Error traversing')
    nameConflicts(runtime.pathToUserContent, entries)
    for (const { name } of entries) await removeRest(runtime.pathToUserContent, name, now)
    for (const root of roots) await findBins(path.join(runtime.pathToUserContent, root), now, bins)
    // thumbnails are made aside, too; those of what is in a bin go with it
    await findBins(path.join(runtime.pathToUserContent, 'thumbs'), now, [])
    dev.logverbose(`Found ${bins.length} bin folder(s) to check`)

    let removed = 0
    for (const bin of keeps_bins ? [] : bins) removed += await emptyOf(bin, now)
    if (removed === 0) dev.logverbose('Bin cleanup completed: no items to remove')
    else dev.log(`Bin cleanup completed: removed ${removed} item(s) from ${bins.length} bin folder(s)`)
  } catch (error) {
    dev.error('Error during bin cleanup:', error)
  }
}

async function findBins(folder: string, now: number, bins: string[]): Promise<void> {
  const entries = await entriesOf(folder, 'Error traversing')
  nameConflicts(folder, entries)
  for (const entry of entries) {
    const full_path = path.join(folder, entry.name)
    if (await removeRest(folder, entry.name, now)) continue
    else if (!entry.isDirectory() || entry.name.startsWith('.')) continue
    else if (entry.name === binName()) {
      bins.push(full_path)
      for (const { name } of await entriesOf(full_path, 'Error traversing'))
        await removeRest(full_path, name, now)
    } else await findBins(full_path, now, bins)
  }
}

/** Removes what a crash left half-made, and what could not be removed when it should have been. */
async function removeRest(folder: string, name: string, now: number): Promise<boolean> {
  const media_filename = removedMedia(name)
  if (media_filename !== undefined)
    // one that somebody put there by hand must not keep all bins full
    await finishRemoval({ path_to_folder: pathTo(folder), media_filename }).catch((error) =>
      dev.error(`Nothing can be removed by ${path.join(folder, name)}:`, error),
    )
  else if (isAside(name))
    await removeIfOlder(path.join(folder, name), wasAbandoned(name) ? -Infinity : DAY, now)
  else return false
  return true
}

const pathTo = (folder: string): ContentPath =>
  path.relative(runtime.pathToUserContent, folder).replaceAll(path.sep, '/') || ROOT

/** Only people can tell which of two versions they want. */
function nameConflicts(folder: string, entries: Dirent[]) {
  const names = new Set(entries.map(({ name }) => name))
  const others = [...names].filter((name) => mayBeSecondMeta(name) && !names.has(`${name}.meta.txt`))
  // an archive may bring a hundred thousand, and everybody would wait while they are written down
  for (const name of others.slice(0, 20))
    dev.error('A sync program left a second version of a meta file:', path.join(folder, name))
}

/** Removes the old entries of a bin and answers how many there were. */
async function emptyOf(bin: string, now: number): Promise<number> {
  const path_to_bin = pathTo(bin)
  const clear = async (name: string) => {
    // People who looked into the bin had pictures of what it holds.
    await mediaMaker.removeFileThumbs({ path_to_folder: path_to_bin, media_filename: name })
    await mediaMaker.removeFolderThumbs({ path_to_folder: joinPath(path_to_bin, name) })
  }
  let removed = 0
  for (const { name } of await entriesOf(bin, 'Error reading bin folder')) {
    const age = await removeIfOlder(path.join(bin, name), LONGEST_IN_BIN, now, () => clear(name))
    if (age === undefined) continue
    removed++
    dev.logverbose(`Removed old bin item: ${name} (${Math.round(age / DAY)} days old)`)
  }
  return removed
}

async function removeIfOlder(full_path: string, longest: number, now: number, before = async () => {}) {
  try {
    const age = now - (await stat(full_path)).mtime.getTime()
    if (age <= longest) return undefined
    await before()
    await removeTree(full_path)
    return age
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') dev.error(`Error processing bin item ${path.basename(full_path)}`, error)
    return undefined
  }
}

async function entriesOf(folder: string, failure: string): Promise<Dirent[]> {
  try {
    return await readdir(folder, { withFileTypes: true })
  } catch (error) {
    if (!['ENOENT', 'EACCES'].includes(codeOf(error))) dev.error(failure, folder, error)
    return []
  }
}

export const binCleanup = { init, cleanupBins, stopCleanupInterval, onExit }
