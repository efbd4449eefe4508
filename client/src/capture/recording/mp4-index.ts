/*
 * Walks over the outer boxes of a film, collects the samples of each `moof` into tracks, and
 * builds a `moov` with complete lists from them. The result is the old `ftyp`, the new `moov`, and
 * one large box around everything from the first `moof` on. Samples therefore keep their order and
 * distances, and a single `shift` corrects all their places. Times come in two units, that of the
 * film and that of each track, and are converted between them.
 */
import { box, boxAt, boxesIn, numbers, type Box } from './mp4-boxes.ts'
import { readDefaults, readFragment, type Track } from './mp4-fragments.ts'

/**
 * Gives a film that was recorded piece by piece one index at its beginning, from which every player knows its length
 * and finds each moment. Its pictures and sounds stay as they are, and only the lists before them are read, so they may
 * be as long as they like. Other files come back as they are.
 */
export async function writeIndex(film: Blob): Promise<Blob> {
  try {
    // The `await` keeps a rejection inside this `try`; without it the error would reach the
    // caller.
    return (await indexed(film)) ?? film
  } catch (error) {
    console.warn('The film keeps its pieces', error)
    return film
  }
}

async function indexed(film: Blob) {
  const parts = await partsOf(film)
  const moov = parts.find(({ type }) => type === 'moov')
  const first = parts.find(({ type }) => type === 'moof')
  // Sizes and places are written in four bytes below, so a film of 2 ** 32 bytes or more comes
  // back as it is.
  if (parts[0]?.type !== 'ftyp' || !moov || !first || film.size >= 2 ** 32) return undefined

  const bytes = await read(film, moov)
  // `bytes` begins with the head of `moov`, so places count from there and not from the start of
  // the film.
  const boxes = boxesIn(bytes, { start: moov.start - moov.at, end: bytes.byteLength })
  const defaults = readDefaults(
    bytes,
    boxes.find(({ type }) => type === 'mvex')!,
  )
  // `readFragment` expects to find each track by its number, so they have to exist before the
  // first piece is read.
  const tracks = new Map(
    [...defaults.keys()].map((id): [number, Track] => [id, { end: 0, samples: [], chunks: [] }]),
  )
  // One after the other in file order, since each piece continues the times and samples of the one
  // before.
  for (const part of parts)
    if (part.type === 'moof') readFragment(await read(film, part), part.at, { tracks, defaults })

  const beginning = film.slice(0, parts[0].end)
  // Runs twice, first for the size and then with the real shift, so `newMoov` must change neither
  // `bytes` nor `tracks`.
  const make = (shift: number) => newMoov({ bytes, boxes, tracks, shift })
  // Its size doesn't depend on where the pictures lie.
  const size = make(0).length
  const content = film.slice(first.at)
  // The lists of the pieces stay among the pictures, where nobody looks for them.
  const opening = new Uint8Array([...numbers([content.size + 8]), 0x6d, 0x64, 0x61, 0x74])
  // With a beginning of 32 bytes, a `moov` of 5000, an opening of 8 and the first piece at 1032,
  // the shift is 4008: a sample at 1100 moves to 5108.
  const shift = beginning.size + size + opening.length - first.at
  return new Blob([beginning, make(shift) as BlobPart, opening, content], { type: film.type })
}

const read = async (film: Blob, { at, end }: Box) => new DataView(await film.slice(at, end).arrayBuffer())

async function partsOf(film: Blob) {
  const parts: Box[] = []
  for (let at = 0; at + 8 <= film.size;) {
    // Sixteen bytes hold even a head with the long form of size. The last argument of `boxAt` maps
    // the place in the film to the start of this small view.
    const head = new DataView(await film.slice(at, at + 16).arrayBuffer())
    const part = boxAt(head, at, film.size, at)
    parts.push(part)
    at = part.end
    // A file of another format is given up after its first head.
    if (parts.length === 1 && part.type !== 'ftyp') break
  }
  return parts
}

interface Source {
  bytes: DataView
  boxes: Box[]
  tracks: Map<number, Track>
  /** How far the pictures move. */
  shift: number
}

const lengthOf = ({ start = 0, end }: Track) => end - start

function newMoov({ bytes, boxes, tracks, shift }: Source) {
  const copy = ({ at, end }: Box) => new Uint8Array(bytes.buffer.slice(at, end))
  const mvhd = boxes.find(({ type }) => type === 'mvhd')!
  const scale = scaleOf(bytes, mvhd)
  const trak = boxes.filter(({ type }) => type === 'trak').map((trak) => readTrak(bytes, trak, tracks))
  // Tracks count time in their own units, so their starts are compared in seconds. Starts at 12
  // and 12.5 seconds give waits of 0 and 500 at a scale of 1000.
  const seconds = trak.map(({ track, media_scale }) => (track.start ?? 0) / media_scale)
  const begins_at = Math.min(...seconds)

  const made = trak.map(({ parts, media, track, media_scale }, place) => {
    const wait = Math.round((seconds[place]! - begins_at) * scale)
    const skipped = skippedAtStart(bytes, parts)
    // In units of the film, while `skipped` stays in those of the track: 96000 long with 960
    // skipped at 48000 per second is 1980 at a scale of 1000.
    const length = Math.round(((lengthOf(track) - skipped) / media_scale) * scale)
    const edits = [...(wait ? [wait, 0xffffffff, 0x10000] : []), length, skipped, 0x10000]
    const edts = wait || skipped ? [box('edts', box('elst', numbers([0, edits.length / 3, ...edits])))] : []
    const content = media.map((part) => {
      if (part.type === 'mdhd') return withLength(copy(part), 16, lengthOf(track))
      return part.type === 'minf' ? newMinf(bytes, part, track, shift) : copy(part)
    })
    const tkhd = withLength(copy(parts.find(({ type }) => type === 'tkhd')!), 20, wait + length)
    return { end: wait + length, trak: box('trak', tkhd, ...edts, box('mdia', ...content)) }
  })
  const end = Math.max(...made.map(({ end }) => end))
  // `mvex` is not carried over, as it announces pieces and players now find everything in the
  // lists.
  return box('moov', withLength(copy(mvhd), 16, end), ...made.map(({ trak }) => trak))
}

function readTrak(bytes: DataView, trak: Box, tracks: Map<number, Track>) {
  const parts = boxesIn(bytes, trak)
  const find = (boxes: Box[], wanted: string) => boxes.find(({ type }) => type === wanted)!
  const { start } = find(parts, 'tkhd')
  const id = bytes.getUint32(start + (bytes.getUint8(start) ? 20 : 12))
  const media = boxesIn(bytes, find(parts, 'mdia'))
  return { parts, media, track: tracks.get(id)!, media_scale: scaleOf(bytes, find(media, 'mdhd')) }
}

const scaleOf = (bytes: DataView, { start }: Box) =>
  bytes.getUint32(start + (bytes.getUint8(start) ? 20 : 12))

/** Sounds begin with a moment that belongs to their making. */
function skippedAtStart(bytes: DataView, parts: Box[]) {
  const edts = parts.find(({ type }) => type === 'edts')
  const elst = edts && boxesIn(bytes, edts)[0]
  if (!elst) return 0
  const is_long = bytes.getUint8(elst.start) === 1
  const size = is_long ? 20 : 12
  // The last entry counts, since one for a wait may stand before it. With two short entries it
  // begins 20 bytes into the content. A negative time becomes 0.
  const last = elst.start + 8 + size * (bytes.getUint32(elst.start + 4) - 1)
  return Math.max(0, is_long ? Number(bytes.getBigInt64(last + 8)) : bytes.getInt32(last + 4))
}

/** Writes a length into a head whose first version has short times, and the second long ones. */
function withLength(head: Uint8Array, place: number, length: number) {
  // Writes into `head` itself, which must start at the beginning of its buffer, as the sliced
  // copies do.
  const bytes = new DataView(head.buffer)
  // The two times ahead of the length take four bytes more each in the long version, hence the
  // extra 8.
  if (bytes.getUint8(8)) bytes.setBigUint64(8 + place + 8, BigInt(length))
  else bytes.setUint32(8 + place, length)
  return head
}

function newMinf(bytes: DataView, minf: Box, track: Track, shift: number) {
  const copy = ({ at, end }: Box) => new Uint8Array(bytes.buffer.slice(at, end))
  const parts = boxesIn(bytes, minf).map((part) => {
    if (part.type !== 'stbl') return copy(part)
    // Only the description of the format survives from the old `stbl`; the lists are made anew.
    const kinds = boxesIn(bytes, part).find(({ type }) => type === 'stsd')!
    return box('stbl', copy(kinds), ...listsOf(track, shift))
  })
  return box('minf', ...parts)
}

function listsOf({ samples, chunks }: Track, shift: number) {
  const list = (type: string, count: number, values: number[], before: number[] = []) =>
    box(type, numbers([0, ...before, count]), numbers(values))
  // Durations 40, 40, 33 become the runs [2, 40] and [1, 33], so the count written is 2, not 3.
  const durations = runsOf(samples.map(({ duration }) => duration))
  const delays = runsOf(samples.map(({ delay }) => delay))
  // Samples are numbered from 1. If all are whole, `stss` is left out below, which tells players
  // that they may begin anywhere.
  const whole = samples.flatMap(({ is_whole }, place) => (is_whole ? [place + 1] : []))
  const sizes = samples.map(({ size }) => size)
  return [
    list('stts', durations.length, durations.flat()),
    ...(delays.some(([, delay]) => delay) ? [list('ctts', delays.length, delays.flat())] : []),
    ...(whole.length < samples.length ? [list('stss', whole.length, whole)] : []),
    list(
      'stsc',
      chunks.length,
      chunks.flatMap(({ count }, place) => [place + 1, count, 1]),
    ),
    list('stsz', sizes.length, sizes, [0]),
    list(
      'stco',
      chunks.length,
      chunks.map(({ at }) => at + shift),
    ),
  ]
}

/** Equal values that follow one another, with their number. */
function runsOf(values: number[]) {
  const runs: [count: number, value: number][] = []
  for (const value of values) {
    const last = runs.at(-1)
    if (last?.[1] === value) last[0]++
    else runs.push([1, value])
  }
  return runs
}
