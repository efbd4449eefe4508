import { statSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { parse, stringify } from 'smol-toml'
import { CodedError } from '#common/errors.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { writeWhole } from './disk/aside.ts'
import { reading } from './disk/out-of-reach.ts'
import { demandOwnName } from './disk/own-name.ts'
import { limited, lineNow, workFor } from './disk/queues.ts'
import { readSmallText } from './disk/slices.ts'
import { getPathToUserContent } from './paths.ts'
import { copy, isOdd, storable } from './records/copy.ts'

export const FOLDER_META = 'meta.txt'

/**
 * Where two devices changed a meta file, sync programs leave a second one, such as `meta 2.txt`, `meta-LAPTOP.txt` or
 * `a.jpg.meta (conflicted copy).txt`. A text that somebody gave such a name has a meta file of its own.
 */
export const mayBeSecondMeta = (name: string) =>
  /(?<!\.meta)\.txt$/i.test(name) && /(^|\.)meta([ (_-]|\.sync-conflict)/i.test(name)

/** No meta file comes near it; a small archive could unfold into more than the memory holds. */
export const LARGEST_META = 16_000_000

/** What stands between values, and what ends names and begins tables, which takes far longer: no book comes near it. */
const most_signs: [sign: RegExp, most: number][] = [
  // a number takes a tenth of the time, and a class draws lines of thousands
  [/,/g, 1_000_000],
  [/[,[{](?!\s*-?\d)/g, 300_000],
  [/[=\n]|\.(?!\d+[\s,\]])/g, 200_000],
  // a letter that stands for another takes as long as a line of others
  [/\\/g, 300_000],
  // Numbers as names take up to thirty kilobytes each while they are read. In what people write, few follow such a sign.
  [
    /(?<=[[{,.\n]\s*(?:"\d+"|'\d+'|\d+)[ \t]*)(?:=|\.(?!\d+(?![\w-]|[ \t]*[.=]))|\]\]?[ \t\r]*[\n#])|\\[uUx]0*3\d/g,
    5000,
  ],
]

/** A few kilobytes of an archive have room for millions of values, and everybody would wait while they are read. */
function demandFew(text: string) {
  for (const [sign, most] of most_signs)
    if (text.length > most && holdsMore(most, sign, text))
      throw new CodedError('record_too_long', `More than ${most} values are not read`)
}

function holdsMore(most: number, sign: RegExp, text: string) {
  let count = 0
  for (sign.lastIndex = 0; count < most && sign.test(text);) count++
  return count === most
}

/** Twice as many as a request may bring: what an archive brings must be no harder to show. */
const most_levels = 200

export function parseMeta(text: string): Fields {
  demandFew(text)
  return copy(parse(text) as Fields, most_levels, isOdd)
}

/** In bytes. To read or write a longer record can take a third of a second, in which nothing else moves. */
const long = 50_000
/** For records up to twice as long as that, up to four times, and so on. */
const turns = Array.from({ length: 10 }, () => limited(1))

/**
 * Reads or writes a record of so many bytes. Anybody may bring hundreds of long ones: so only one is in memory at a time,
 * whosever it is, and then everything else has as long. Those of about the same length wait for each other, and the first of
 * them takes turns with all shorter ones: twice the length comes half as often. The work must not need another one.
 */
export async function alone<Result>(size: number, work: () => Result | Promise<Result>): Promise<Result> {
  if (size <= long) return work()
  const line = lineNow()
  const workAlone = () =>
    workFor(line, async () => {
      const began = performance.now()
      try {
        return await work()
      } finally {
        await wait(performance.now() - began)
      }
    })
  const [own, ...shorter] = turns.slice(0, 1 + Math.floor(Math.log2(size / long))).reverse()
  const workInTurn = shorter.reduceRight<() => Promise<Result>>(
    (next, turn) => () => workFor(['longer'], () => turn(next)),
    workAlone,
  )
  return own!(workInTurn)
}

/** The same for the meta file at a place. */
export const aloneAt = <Result>(full_path: string, work: () => Promise<Result>) =>
  alone(sizeAt(full_path), work)

export function sizeAt(full_path: string) {
  try {
    return statSync(full_path).size
  } catch {
    // whoever reads it learns why
    return 0
  }
}

/** What the meta file at a place holds. That of a photo may be empty, or cut off. */
export const readFields = (full_path: string): Promise<Fields> =>
  aloneAt(full_path, async () => parseLines(await readMetaText(full_path)))

/**
 * Each line that we write is whole and has an end; what follows the last one is a piece, or the zeros of a power cut. A long
 * record may still be on its way from a backup: whoever changed its beginning would lose the rest.
 */
export function parseLines(text: string): Fields {
  try {
    return parseMeta(text)
  } catch (error) {
    if (text.endsWith('\n') || text.length > long) throw error
    return parseMeta(text.slice(0, text.lastIndexOf('\n') + 1))
  }
}

export const readMetaFile = (...pieces: ContentPath[]) => readMetaAt(getPathToUserContent(...pieces))

/** Whoever changed the file by hand learns in which one a slip is. */
export const readMetaAt = (full_path: string): Promise<Fields> =>
  aloneAt(full_path, async () => {
    const text = await readMetaText(full_path)
    try {
      const meta = parseMeta(text)
      // what a full disk or a sync program emptied may have been private, and each record holds a date at least
      if (Object.keys(meta).length === 0) throw new Error('it is empty')
      return meta
    } catch (cause) {
      throw new CodedError('record_is_damaged', `${full_path} can't be read: ${(cause as Error).message}`)
    }
  })

export async function readMetaText(full_path: string): Promise<string> {
  return reading(() => {
    if (statSync(full_path).size > LARGEST_META) throw tooLarge()
    demandOwnName(full_path)
    return readSmallText(full_path)
  })
}

const tooLarge = () => new CodedError('record_too_long', 'A meta file of more than 16 MB is not read')

interface Record {
  meta: Fields
  /** What is asked, or done, in the moment when it is written. A long one has waited for its turn, maybe for minutes. */
  first?: () => Promise<unknown>
}

export async function saveMetaAtPath({
  relative_path,
  file_slug = FOLDER_META,
  ...record
}: Record & { relative_path: ContentPath; file_slug?: string }): Promise<void> {
  await storeContent({ full_path: getPathToUserContent(relative_path, file_slug), ...record })
}

/** Writes a record as TOML. Anything else goes through `writeWhole`. */
export async function storeContent({ full_path, meta, first }: Record & { full_path: string }) {
  const text = await writtenOut(meta)
  await first?.()
  await writeWhole(full_path, text)
}

/** The text of a record, unless it is too long to be read back. */
export async function writtenOut(meta: Fields): Promise<string> {
  const length = storedLength(meta)
  if (length > LARGEST_META) throw tooLarge()
  // In a line apart from all that the household still has to read: hundreds would be in memory before the first is written.
  const [household, person, part] = lineNow()
  return workFor([`${household} has read`, person, part], () => alone(length, () => toToml(meta)))
}

/** That of a coordinate: to write out each one of a long line would take its time. */
const length_of_number = 20

/**
 * About how many bytes a record, or a part of one, takes once it is stored. Each record in another one begins with all names
 * that lead to it, so that 15 kB can make 15 MB.
 */
export function storedLength(value: unknown, names = 0): number {
  if (typeof value === 'string') return Buffer.byteLength(JSON.stringify(value))
  if (typeof value !== 'object' || value === null || value instanceof Date) return length_of_number
  if (Array.isArray(value)) return value.reduce((sum, item) => sum + storedLength(item, names) + 1, 1)
  return Object.entries(value).reduce((sum, [name, held]) => {
    const length = Buffer.byteLength(JSON.stringify(name)) + 1
    return sum + length + storedLength(held, names + length) + 1
  }, names + 1)
}

export function toToml(meta: Fields): string {
  const text = stringify(storable(meta))
  // A meta file that can't be read back would lose its folder: fail while the old one still stands.
  if (Buffer.byteLength(text) > LARGEST_META) throw tooLarge()
  demandFew(text)
  return text
}
