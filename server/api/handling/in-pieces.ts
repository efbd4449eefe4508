import { setImmediate as nextRound } from 'node:timers/promises'
import { limited } from '../../store/disk/queues.ts'
import { textOf } from '../../store/records/memory.ts'
import { demandSender } from './body.ts'
import type { Call } from './router.ts'

const long = 500_000

/**
 * Thousands that are half written would fill the memory. Whoever has the turn stands in no other line, or all lists would wait
 * there behind what else their reader wants.
 */
const writing = limited(1)

/**
 * The records of a list as JSON, between what stands around them. Everybody would wait for a long one as a whole. What is
 * short waits for no long one: every page begins with such lists.
 */
export async function inPieces(
  call: Pick<Call, 'request'>,
  before: string,
  records: readonly object[],
  after: string,
): Promise<Buffer> {
  let left = long - before.length
  if (records.every((record) => (left -= textOf(record).length) > 0)) return write(before, records, after)
  return writing(async () => {
    demandSender(call)
    return write(before, records, after)
  })
}

async function write(before: string, records: readonly object[], after: string): Promise<Buffer> {
  const pieces: Buffer[] = []
  let text = before
  for (const [place, record] of records.entries()) {
    text += (place ? ',' : '') + textOf(record)
    if (text.length < long) continue
    pieces.push(Buffer.from(text))
    text = ''
    await nextRound()
  }
  return Buffer.concat([...pieces, Buffer.from(text + after)])
}
