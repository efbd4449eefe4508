import { createWriteStream } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { buffer } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import type { Request } from 'express'
import { codeOf } from '#common/errors.ts'
import { longest_body } from '#common/shared-texts.ts'
import { Refusal } from '../../rights/refusal.ts'
import { asideIn } from '../../store/disk/aside.ts'
import { HALF_OF_IT, whileThereIsRoom } from '../../store/disk/free-space.ts'
import { discard } from '../../store/disk/patience.ts'
import { limited, takeTurns } from '../../store/disk/queues.ts'
import { giveWay } from '../../store/disk/slices.ts'
import { getPathToUserContent } from '../../store/paths.ts'
import { few_values, hasFewValues, readJSON } from '../../store/transfer/json.ts'
import { countPiece } from '../../store/transfer/unread.ts'
import type { Call } from './router.ts'

/** Bytes. What anybody may send without waiting for others. */
export const short = 100_000
/** What people write, and lists that grow while they work. */
export const long = longest_body

/** Each holds 4 MB at most. Answers have places of their own: nobody's words wait until a hundred others have read theirs. */
const arriving = limited(5, 2)

/**
 * To be asked before waiting for pictures, for other people's windows or for another server: a long body would keep the
 * place of somebody's long text.
 */
export function demandShort({ is_long }: Call) {
  if (is_long) throw tooLong(short)
}

/** To be asked once the turn of a request has come, before any work is done for it: thousands may have left by then. */
export function demandSender({ request }: Pick<Call, 'request'>) {
  if (request.socket.destroyed) throw new Refusal(499, 'cant_be_read_now', 'Nobody waits for it')
}

/**
 * Answers a request with its JSON. A long one waits on the disk until it is whole, as films do, and is in memory only for as
 * long as the work takes: who never ends, or reads no answer, takes nobody's place there. So does one of many values, which
 * take twenty times their length.
 */
export async function withJSON<Result>(
  call: Call,
  longest: number,
  answer: (read: () => Promise<unknown>, bytes_waiting: number) => Promise<Result>,
): Promise<Result> {
  const { request, demand } = call
  const length = Number(request.headers['content-length'] ?? longest)
  if (length > longest) throw tooLong(longest)
  const pieces = receive(request, length)
  const whole = length <= short ? await buffer(pieces) : undefined
  if (whole && hasFewValues(whole, few_values)) return answer(() => read(whole), whole.length)
  if (longest <= short)
    throw new Refusal(413, 'record_too_long', `No more than ${few_values} values are taken`)
  // who may do nothing here needs to send nothing; asked again afterwards, since a right may end while somebody sends
  await demand()
  const folder = getPathToUserContent()
  const full_path = asideIn(folder)
  try {
    await pipeline(
      whole ? [whole] : pieces,
      whileThereIsRoom(folder, HALF_OF_IT),
      createWriteStream(full_path),
    )
    const take = async () => {
      // who left before it was read still has it, and sends it again
      demandSender(call)
      return answer(async () => read(await readFile(full_path)), 0)
    }
    // some proxies don't tell its length before
    const { size } = await stat(full_path)
    call.is_long = size > short || !hasFewValues(await readFile(full_path), few_values)
    if (!call.is_long) return await take()
    // those that would only wait for each other in memory leave room for others
    return await takeTurns(`long texts for ${request.path}`, () => arriving(take))
  } finally {
    await discard(full_path)
  }
}

async function read(json: Buffer): Promise<unknown> {
  await giveWay()
  try {
    return json.length > 0 ? readJSON(json) : {}
  } catch (error) {
    throw new Refusal(400, codeOf(error), String(error))
  }
}

async function* receive(request: Request, longest: number): AsyncGenerator<Buffer> {
  let length = 0
  try {
    for await (const piece of request.iterator({ destroyOnReturn: false })) {
      length += piece.length
      if (length > longest) throw tooLong(longest)
      // a long one is on the disk
      if (longest <= short) countPiece(request, piece)
      yield piece
    }
  } catch (error) {
    throw error instanceof Refusal ? error : hungUp()
  } finally {
    // many listen only once they have sent everything
    request.resume()
  }
}

const hungUp = () => new Refusal(499, 'upload_aborted', 'Whoever sent it has hung up')
const tooLong = (longest: number) =>
  new Refusal(413, 'record_too_long', `No more than ${longest} bytes are taken`)
