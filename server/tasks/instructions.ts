import { readPageRanges, type PageRange } from '#common/page-ranges.ts'
import { CodedError } from '#common/errors.ts'
import { lastSegment, parentPath } from '#common/paths.ts'
import type { Fields } from '#common/records.ts'
import { even } from '../media/videos.ts'
import { getPathToMedia } from '../store/paths.ts'

/**
 * What a client may ask of a recipe. Values end up in the command lines of other programs, so each is read here,
 * strictly, and a recipe sees nothing else.
 */
export type Reader<Value> = (given: unknown) => Value
export type Readers = Record<string, Reader<unknown>>
export type Read<Takes extends Readers> = { [Name in keyof Takes]: ReturnType<Takes[Name]> }

export function readInstructions<Takes extends Readers>(takes: Takes, given: Fields): Read<Takes> {
  const read = Object.entries(takes).map(([name, reader]) => {
    try {
      return [name, reader(Object.hasOwn(given, name) ? given[name] : undefined)]
    } catch (error) {
      throw error instanceof Complaint ? refused(`The instruction "${name}" ${error.message}`) : error
    }
  })
  return Object.fromEntries(read)
}

/** A failure whose message stands for itself. */
export const refused = (message: string) => new CodedError('invalid_instructions', message)

class Complaint extends Error {}

const isAbsent = (given: unknown) => given === undefined || given === null || given === ''

/** A value that may be missing. */
export const optional =
  <Value>(reader: Reader<Value>): Reader<Value | undefined> =>
  (given) =>
    isAbsent(given) ? undefined : reader(given)

export const orElse =
  <Value, const Other>(reader: Reader<Value>, other: Other): Reader<Value | Other> =>
  (given) =>
    isAbsent(given) ? other : reader(given)

/** For values of which the recipe itself says what is wrong: whatever can't be read is missing. */
export const attempt =
  <Value>(reader: Reader<Value>): Reader<Value | undefined> =>
  (given) => {
    try {
      return reader(given)
    } catch {
      return undefined
    }
  }

export const number =
  ({ min = 0, max = 1e9 }: { min?: number; max?: number } = {}): Reader<number> =>
  (given) => {
    const value = typeof given === 'string' && /^\d/.test(given) ? Number(given) : given
    if (typeof value !== 'number' || !Number.isFinite(value)) throw new Complaint('must be a number')
    if (value < min || value > max) throw new Complaint(`must lie between ${min} and ${max}`)
    return value
  }

/** The side of a picture or a bitrate: even, since the video format knows no other; zero asks for the usual. */
export const evenOr =
  (usual: number, max = 8192): Reader<number> =>
  (given) =>
    even(orElse(number({ max }), 0)(given)) || usual

export const output = {
  output_width: evenOr(1280),
  output_height: evenOr(720),
  /** Kilobits a second. */
  video_bitrate: evenOr(4000, 1_000_000),
}

export const word =
  <const Word extends string>(...words: Word[]): Reader<Word> =>
  (given) => {
    const found = words.find((known) => known === given)
    if (found === undefined) throw new Complaint(`must be one of ${words.join(', ')}`)
    return found
  }

export const colour: Reader<string> = (given) => {
  if (typeof given !== 'string' || !/^#([0-9a-f]{6}|[0-9a-f]{8})$/i.test(given))
    throw new Complaint('must be a colour such as #fc4b60')
  return given
}

export const either =
  <One, Other>(one: Reader<One>, other: Reader<Other>): Reader<One | Other> =>
  (given) =>
    attempt(one)(given) ?? other(given)

export const flag: Reader<boolean> = (given) => given === true

export const text: Reader<string> = (given) => {
  if (typeof given !== 'string' && typeof given !== 'number') throw new Complaint('must be a text')
  return String(given)
}

/** Pages such as `3`, `2-5` or `2-6, 9`; zero stands for all. */
export const pages: Reader<PageRange[] | undefined> = (given) => {
  if (Number(given) === 0) return undefined
  const ranges = readPageRanges(String(given))
  if (!ranges) throw new Complaint('must be a page such as 3, or pages such as 2-5')
  return ranges
}

/** The absolute path of a media file, which is named by its content path. */
export const media: Reader<string> = (given) => {
  if (typeof given !== 'string' || !given) throw new Complaint('must name a media')
  const path_to_media = given.replace(/^\//, '')
  return getPathToMedia(parentPath(path_to_media), lastSegment(path_to_media))
}

export const record =
  <Takes extends Readers>(takes: Takes): Reader<Read<Takes>> =>
  (given) => {
    if (typeof given !== 'object' || given === null) throw new Complaint('must be a record')
    return readInstructions(takes, given as Fields)
  }

export const list =
  <Value>(reader: Reader<Value>, max = 10_000): Reader<Value[]> =>
  (given) => {
    if (!Array.isArray(given)) throw new Complaint('must be a list')
    if (given.length > max) throw new Complaint(`may have at most ${max} entries`)
    return given.map(reader)
  }
