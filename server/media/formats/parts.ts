import { open } from 'node:fs/promises'
import { CodedError } from '#common/errors.ts'

/** Programs write a few texts, and animations have thousands of pictures at most. */
const [MOST_TEXTS, MOST_PARTS, MOST_PICTURES] = [16, 1000, 20_000]

/** Gives the bytes of a file from a place on: a thousand at least, or all that are left. */
type ReadFrom = (place: number) => Promise<Buffer>

/**
 * Fails for pictures of which even a look takes long, since the image library goes through all parts before it tells
 * anything: a million pictures in a GIF take a minute, and packed texts of a PNG unfold from 7 kB into 8 MB each.
 */
export async function demandFewParts(full_path: string) {
  const file = await open(full_path)
  let [start, piece] = [0, Buffer.alloc(0)]
  async function readFrom(place: number) {
    if (place < start || place + 1000 > start + piece.length) {
      const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(place ? 65_536 : 1000), {
        position: place,
      })
      ;[start, piece] = [place, buffer.subarray(0, bytesRead)]
    }
    return piece.subarray(place - start)
  }
  try {
    const head = (await readFrom(0)).toString('latin1', 0, 8)
    // before these letters of a phone's photo stands a length
    const begins = /ftyp$|^\xff\xd8/.exec(head)?.[0] ?? head.slice(0, 4)
    if (begins === '\x89PNG') await demandFewTexts(readFrom)
    // the form that TIFF has for more than 4 GB
    if (/^(II\+|MM\0\+)/.test(begins)) throw tooMany('bytes')
    let pictures = 0
    for await (const _picture of placesOf[begins]?.(readFrom) ?? [])
      if (++pictures > MOST_PICTURES) throw tooMany('pictures')
  } finally {
    await file.close()
  }
}

const tooMany = (what: string) => new CodedError('image_too_large', `This picture holds too many ${what}`)

async function demandFewTexts(readFrom: ReadFrom) {
  let [parts, texts] = [0, 0]
  for (let place = 8, head; (head = await readFrom(place)).length >= 8; place += 12 + head.readUInt32BE()) {
    const type = head.toString('latin1', 4, 8)
    if (type === 'IDAT') return
    if (type === 'zTXt' || type === 'iTXt') texts++
    if (++parts > MOST_PARTS || texts > MOST_TEXTS) throw tooMany('texts')
  }
}

/** Where each picture of a file begins, or what stands between them, by the file's first letters. */
const placesOf: Record<string, (readFrom: ReadFrom) => AsyncGenerator<number>> = {
  async *GIF8(readFrom) {
    const palette = (flags = 0) => (flags & 0x80 ? 6 << (flags & 7) : 0)
    let place = 13 + palette((await readFrom(0))[10])
    for (;;) {
      const part = await readFrom(place)
      const is_picture = part[0] === 0x2c
      if (!is_picture && part[0] !== 0x21) return
      yield place
      place += is_picture ? 11 + palette(part[9]) : 2
      let data = await readFrom(place)
      for (let size; (size = data[0]); place += 1 + size)
        data = data.length > 1 + size ? data.subarray(1 + size) : await readFrom(place + 1 + size)
      place++
    }
  },
  // The library keeps all notes before the picture, in thirty times the room of short ones.
  async *'\xff\xd8'(readFrom) {
    for (let place = 2, part; (part = await readFrom(place)).length >= 4;) {
      yield place
      const kind = part[0] === 0xff ? part[1]! : 0
      if (kind === 0xda) return
      const has_size = kind > 1 && kind < 0xff && (kind & 0xf8) !== 0xd0
      const size = has_size ? Math.max(2, part.readUInt16BE(2)) : 0
      for (let n = 4000; n < size; n += 4000) yield place
      // anything may stand between them
      const next = part.indexOf(0xff, 1)
      place += has_size ? 2 + size : next < 0 ? part.length : next
    }
  },
  async *RIFF(readFrom) {
    for (let place = 12, head; (head = await readFrom(place)).length >= 8;) {
      yield place
      const size = head.readUInt32LE(4)
      place += 8 + size + (size % 2)
    }
  },
  async *ftyp(readFrom) {
    for (let place = 0, head; (head = await readFrom(place)).length >= 16;) {
      yield place
      const size = head.readUInt32BE()
      if (size === 0) return
      place += size === 1 ? Math.max(16, Number(head.readBigUInt64BE(8))) : Math.max(8, size)
    }
  },
  'II*\0': (readFrom) => pagesOf(readFrom, 'LE'),
  'MM\0*': (readFrom) => pagesOf(readFrom, 'BE'),
}

async function* pagesOf(readFrom: ReadFrom, order: 'LE' | 'BE') {
  const next = async (place: number) => {
    const bytes = await readFrom(place)
    return bytes.length < 4 ? 0 : bytes[`readUInt32${order}`]()
  }
  for (let place = await next(4); place;) {
    yield place
    const fields = await readFrom(place)
    if (fields.length < 2) return
    const count = fields[`readUInt16${order}`]()
    // a few thousand that nobody knows take a tenth of a second in each page
    for (let n = 0; n < count; n++) yield place
    place = await next(place + 2 + 12 * count)
  }
}
