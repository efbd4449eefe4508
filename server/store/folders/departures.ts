import { existsSync } from 'node:fs'
import { mkdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { unless } from '#common/errors.ts'
import { inTurn } from '#common/in-turn.ts'
import { isWithin, movedAlong } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { appendFlushed } from '../disk/aside.ts'
import { patiently } from '../disk/patience.ts'
import { getPathToUserContent } from '../paths.ts'
import { binName } from '../schema.ts'

interface Departure {
  number: number
  from: ContentPath
  /** Removed folders go to a bin, or nowhere. */
  to?: ContentPath
  /** It could not leave after all, as the line before says. */
  has_stayed?: boolean
}

/** Every folder that left its place, in order: a few bytes for each. */
let departures: Departure[] = []
let last_number = 0
const file = () => getPathToUserContent('archives', 'moves.jsonl')

/** Reads those from before this start. */
export async function init() {
  const text = (await patiently(() => readFile(file(), 'utf8')).catch(unless('ENOENT'))) ?? ''
  const noted = text.split('\n').flatMap(read)
  const last = noted.at(-1)
  last_number = last?.number ?? 0
  if (last && !last.has_stayed && isThere(last.from) && !isThere(last.to)) {
    const stayed = { ...last, has_stayed: true }
    await note(stayed)
    noted.push(stayed)
  }
  departures = noted.filter(({ has_stayed }, place) => !has_stayed && !noted[place + 1]?.has_stayed)
}

const isThere = (path?: ContentPath) => path !== undefined && existsSync(getPathToUserContent(path))

/** A power cut may leave half a line. */
function read(line: string): Departure | [] {
  try {
    return JSON.parse(line)
  } catch {
    return []
  }
}

/** Up to which number somebody has heard of departures who reads a folder now. */
export const heardNow = () => departures.at(-1)?.number ?? 0

/**
 * Lets a folder leave its place, one at a time. That is written down first: a server that is killed meanwhile finds out
 * at its next start whether the last one has left.
 */
export const leavePlace = (from: ContentPath, to: ContentPath | undefined, leave = async () => {}) =>
  inTurn('departures', async () => {
    const departure = { number: ++last_number, from, to }
    await note(departure)
    try {
      await leave()
    } catch (error) {
      await note({ ...departure, has_stayed: true })
      throw error
    }
    departures.push(departure)
  })

async function note(departure: Departure) {
  try {
    await mkdir(path.dirname(file()), { recursive: true })
    await appendFlushed(file(), `\n${JSON.stringify(departure)}`)
  } catch (error) {
    dev.error(`After a restart nobody will know where ${departure.from} went:`, error)
  }
}

const since = (heard: number) =>
  departures.slice(departures.findLastIndex(({ number }) => number <= heard) + 1)

export const hasLeftSince = (path: ContentPath, heard: number) =>
  since(heard).some(({ from }) => isWithin(path, from))

/** Where something is that somebody knows at the path who has heard that much; nothing when it was removed. */
export const placeNow = (path: ContentPath, heard: number) => follow(path, since(heard))

/** Where the folder went that was the last one to leave the path, if there was any. */
export function placeOfLast(path: ContentPath): ContentPath | undefined {
  const last = departures.findLastIndex(({ from }) => from === path)
  return last === -1 ? undefined : follow(path, departures.slice(last))
}

function follow(path: ContentPath, later: Departure[]): ContentPath | undefined {
  let path_now: ContentPath | undefined = path
  for (const { from, to } of later)
    if (path_now !== undefined && isWithin(path_now, from)) path_now = to && movedAlong(path_now, from, to)
  return path_now?.split('/').includes(binName()) ? undefined : path_now
}
