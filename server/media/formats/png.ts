import { open } from 'node:fs/promises'
import { CodedError } from '#common/errors.ts'

/** Programs write a few. */
const MOST_PACKED_TEXTS = 16
const MOST_PARTS = 1000

/**
 * Fails when many packed texts stand before the picture of a PNG. Each unfolds from 7 kB into 8 MB, and whoever only
 * wants to know how large the picture is gets all of them.
 */
export async function demandFewTexts(full_path: string) {
  const file = await open(full_path)
  const head = Buffer.alloc(8)
  const readAt = async (place: number) => (await file.read(head, 0, 8, place)).bytesRead === 8
  try {
    if (!(await readAt(0)) || head.toString('latin1') !== '\x89PNG\r\n\x1a\n') return
    let [parts, texts] = [0, 0]
    for (let place = 8; await readAt(place); place += 12 + head.readUInt32BE()) {
      const type = head.toString('latin1', 4)
      if (type === 'IDAT') return
      if (type === 'zTXt' || type === 'iTXt') texts++
      if (++parts > MOST_PARTS || texts > MOST_PACKED_TEXTS)
        throw new CodedError('image_too_large', 'This picture holds too many texts')
    }
  } finally {
    await file.close()
  }
}
