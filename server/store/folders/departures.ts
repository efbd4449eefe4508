import { createReadStream, existsSync } from 'node:fs'
import { mkdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { unless } from '#common/errors.ts'
import { movedAlong } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { moment, notices } from '../../notices.ts'
import { appendFlushed, isAside } from '../disk/aside.ts'
import { discard, patiently, rename } from '../disk/patience.ts'
import { takeTurns } from '../disk/queues.ts'
import { copyTree } from '../disk/tree.ts'
import { moveFolderArchives, removeFolderArchives } from '../files/archives.ts'
import { getPathToUserContent } from '../paths.ts'
import { binName } from '../schema.ts'

interface Departure {
  number: number
  from: ContentPath
  /** Removed folders go to a bin, or nowhere. */
  to?: ContentPath
  /** Where those of its files lie, as in the folder, that are others at its new place. */
  changes?: ContentPath
}

/** Every folder that left its place, in order, by the path that it had: a few bytes for each. */
const departures = new Map<ContentPath, Departure[]>()
let last_number = 0

function remember({ number, from, to }: Departure) {
  last_number = number
  const departure = { number, from: asKept(from), to: to && asKept(to) }
  const others = departures.get(from)
  if (others) others.push(departure)
  else departures.set(from, [departure])
  // What still lay in the bin was deleted for it. Whoever knew that would be led to its namesake, should this one come back.
  if (to !== undefined && !isLiving(to)) remember({ number, from: to })
}

/** Somebody may remove a folder and bring it back all night: its path is in memory once. */
const asKept = (path: ContentPath) => departures.get(path)?.[0]!.from ?? path

/** A line for each, written before the folder leaves. It ends once that has left, and is spoilt when it could not. */
const file = () => getPathToUserContent('archives', 'moves.jsonl')
const LEFT = '\n'
const STAYED = ' stayed'

/** Bytes: some hundred thousand moves. A file that somebody made endless would keep the server from starting. */
const longest_read = 16_000_000

async function readEnd() {
  const { size } = await stat(file())
  return text(createReadStream(file(), { start: Math.max(0, size - longest_read) }))
}

/** Reads those from before this start. */
export async function init() {
  const lines = ((await patiently(readEnd).catch(unless('ENOENT'))) ?? '').split('\n')
  const noted = lines.flatMap(read)
  // the server was ended meanwhile
  const [unsure] = read(lines.at(-1)!)
  if (unsure) {
    const has_stayed = existsSync(getPathToUserContent(unsure.from))
    if (has_stayed) noted.pop()
    else await bringArchives(unsure)
    await note(has_stayed ? STAYED : LEFT)
  }
  departures.clear()
  last_number = 0
  // a line that somebody wrote by hand may have no number, or that of another
  const isNext = ({ number }: Departure) => Number.isSafeInteger(number) && number > last_number
  for (const departure of noted) if (isNext(departure)) remember(departure)
  // open pages may have heard more than the file knows, which somebody may have removed, or brought back from a backup
  last_number = Math.max(last_number, Math.floor(moment()))
  for (const { to, changes } of noted) if (isLiving(to) && changes) await bringChanges(to, changes)
}

/** A power cut may leave half a line, and somebody may have written another one by hand. */
function read(line: string): Departure[] {
  try {
    const departure: Departure = JSON.parse(line)
    const { from, to = from, changes = from } = departure
    for (const path of [from, to, changes]) getPathToUserContent(path)
    return [departure]
  } catch {
    return []
  }
}

const bringArchives = ({ from, to }: Departure) =>
  isLiving(to)
    ? moveFolderArchives({ path_to_folder: from, path_to_destination_folder: to })
    : removeFolderArchives({ path_to_folder: from })

/** What was written aside for a folder takes its place there. Never fails: the folder has moved by then. */
export async function bringChanges(to: ContentPath, changes: ContentPath) {
  const aside = getPathToUserContent(changes)
  if (!isAside(path.basename(aside)) || !existsSync(aside)) return
  const tell = (error: unknown) => dev.error(`Some of ${to} may name medias of its former project:`, error)
  // what was removed meanwhile stays removed
  const takes = async (place: string) => existsSync(getPathToUserContent(to, place))
  const copy = (file: string, place: string) => rename(file, place).catch(tell)
  await copyTree(aside, getPathToUserContent(to), { takes, copy }).catch(tell)
  await discard(aside)
}

/** Up to which number somebody has heard of departures who reads a folder now. */
export const heardNow = () => last_number

/** Lets a folder leave its place, one at a time. */
export const leavePlace = (
  from: ContentPath,
  to: ContentPath | undefined,
  leave: () => Promise<void>,
  changes?: ContentPath,
) => {
  const depart = async () => {
    const departure = { number: heardNow() + 1, from, to, changes }
    await note(`\n${JSON.stringify(departure)}`)
    try {
      await leave()
    } catch (error) {
      await note(STAYED)
      throw error
    }
    if (isLiving(to)) await bringArchives(departure)
    await note(LEFT)
    remember(departure)
    notices.emit('folderLeft', from, isLiving(to) ? to : undefined)
  }
  return takeTurns('departures', depart)
}

async function note(words: string) {
  try {
    await mkdir(path.dirname(file()), { recursive: true })
    await appendFlushed(file(), words)
  } catch (error) {
    dev.error('After a restart nobody will know where folders went that leave now:', error)
  }
}

/** No path names more. */
const most_places = 8
/** Whoever moves a folder there and back all night would have everybody wait while somebody follows it. */
const most_moves = 1000

/** The first folder around a path that left after somebody had heard that much. */
function nextDeparture(path: ContentPath, heard: number): Departure | undefined {
  let [next, from]: [Departure?, ContentPath?] = []
  for (const name of path.split('/', most_places)) {
    from = from === undefined ? name : `${from}/${name}`
    const first = firstAfter(heard, departures.get(from) ?? [])
    if (first && !(next && next.number < first.number)) next = first
  }
  return next
}

function firstAfter(heard: number, in_order: Departure[]): Departure | undefined {
  let [start, end] = [0, in_order.length]
  while (start < end) {
    const middle = (start + end) >> 1
    if (in_order[middle]!.number <= heard) start = middle + 1
    else end = middle
  }
  return in_order[start]
}

export const hasLeftSince = (path: ContentPath, heard: number) => nextDeparture(path, heard) !== undefined

/** Where something is that somebody knows at the path who has heard that much; nothing when it was removed. */
export function placeNow(path: ContentPath, heard: number): ContentPath | undefined {
  let path_now: ContentPath | undefined = path
  for (let moves = 0; path_now !== undefined; moves++) {
    const next = nextDeparture(path_now, heard)
    if (!next) break
    path_now = next.to && moves < most_moves ? movedAlong(path_now, next.from, next.to) : undefined
    heard = next.number
  }
  return isLiving(path_now) ? path_now : undefined
}

/** Where the folder went that was the last one to leave the path, if there was any. */
export function placeOfLast(path: ContentPath): ContentPath | undefined {
  const last = departures.get(path)?.at(-1)
  return last && placeNow(path, last.number - 1)
}

const isLiving = (path?: ContentPath): path is ContentPath =>
  path !== undefined && !path.split('/').includes(binName())
