import { boxesIn, type Box } from './mp4-boxes.ts'

/** A picture, or a moment of sound. */
export interface Sample {
  duration: number
  size: number
  /** How much later than its turn it is shown. */
  delay: number
  /** Whether players may begin with it. */
  is_whole: boolean
}

export interface Track {
  /** When the first sample is shown, and when the last one ends. */
  start?: number
  end: number
  samples: Sample[]
  /** Where samples lie in a row. */
  chunks: { at: number; count: number }[]
}

interface Defaults {
  duration: number
  size: number
  flags: number
}

const NOT_WHOLE = 0x10000

/** What each track begins with, by its number. */
export function readDefaults(bytes: DataView, mvex: Box) {
  const entries = boxesIn(bytes, mvex).filter(({ type }) => type === 'trex')
  return new Map(
    entries.map(({ start }): [number, Defaults] => {
      const [id, , duration, size, flags] = [4, 8, 12, 16, 20].map((place) => bytes.getUint32(start + place))
      return [id!, { duration: duration!, size: size!, flags: flags! }]
    }),
  )
}

/** Adds what one piece of a film holds to its tracks. `at` is the place of the piece in the film. */
export function readFragment(
  bytes: DataView,
  at: number,
  { tracks, defaults }: { tracks: Map<number, Track>; defaults: Map<number, Defaults> },
) {
  const [moof] = boxesIn(bytes, { start: 0, end: bytes.byteLength })
  for (const traf of boxesIn(bytes, moof!).filter(({ type }) => type === 'traf')) {
    const boxes = boxesIn(bytes, traf)
    const head = readHead(
      bytes,
      boxes.find(({ type }) => type === 'tfhd')!,
      defaults,
    )
    const track = tracks.get(head.id)!
    const time = boxes.find(({ type }) => type === 'tfdt')
    if (time) follow(track, readTime(bytes, time))
    let place = head.base ?? at
    for (const trun of boxes.filter(({ type }) => type === 'trun'))
      place = readRun(bytes, trun, { track, head, base: head.base ?? at, place })
  }
}

/** A reader of the numbers that a box holds one after the other. */
function reader(bytes: DataView, { start }: Box) {
  const flags = bytes.getUint32(start) & 0xffffff
  let at = start + 4
  const next = () => bytes.getUint32((at += 4) - 4)
  return { flags, next, nextIf: (flag: number) => (flags & flag ? next() : undefined) }
}

function readHead(bytes: DataView, tfhd: Box, defaults: Map<number, Defaults>) {
  const { next, nextIf, flags: has } = reader(bytes, tfhd)
  const id = next()
  const base = has & 1 ? next() * 2 ** 32 + next() : undefined
  nextIf(2)
  const known = defaults.get(id) ?? { duration: 0, size: 0, flags: 0 }
  const duration = nextIf(8) ?? known.duration
  const size = nextIf(0x10) ?? known.size
  return { id, base, duration, size, flags: nextIf(0x20) ?? known.flags }
}

function readTime(bytes: DataView, { start }: Box) {
  return bytes.getUint8(start) ? Number(bytes.getBigUint64(start + 4)) : bytes.getUint32(start + 4)
}

/** The last picture before this piece lasts until it begins. */
function follow(track: Track, time: number) {
  track.start ??= time
  const last = track.samples.at(-1)
  const gap = last ? Math.max(time - track.end, -last.duration) : 0
  if (last) last.duration += gap
  track.end = last ? track.end + gap : time
}

function readRun(
  bytes: DataView,
  trun: Box,
  { track, head, base, place }: { track: Track; head: Defaults; base: number; place: number },
) {
  const { next, nextIf } = reader(bytes, trun)
  const count = next()
  const offset = nextIf(1)
  const first_flags = nextIf(4)
  const at = offset === undefined ? place : base + (offset | 0)
  track.chunks.push({ at, count })
  let end = at
  for (let turn = 0; turn < count; turn++) {
    const duration = nextIf(0x100) ?? head.duration
    const size = nextIf(0x200) ?? head.size
    const own_flags = nextIf(0x400) ?? (turn === 0 ? first_flags : undefined) ?? head.flags
    const delay = (nextIf(0x800) ?? 0) | 0
    track.samples.push({ duration, size, delay, is_whole: !(own_flags & NOT_WHOLE) })
    track.end += duration
    end += size
  }
  return end
}
