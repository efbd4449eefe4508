import type { Request, Response } from 'express'
import { codeOf } from '#common/errors.ts'
import { longest_body } from '#common/shared-texts.ts'
import { Refusal } from '../../rights/refusal.ts'
import { limitedToClass } from '../../store/disk/queues.ts'
import { giveWay } from '../../store/disk/slices.ts'
import { readJSON } from '../../store/transfer/json.ts'

/** Bytes. What anybody may send without waiting for others. */
export const short = 100_000
/** What people write, and lists that grow while they work. */
export const long = longest_body

const keeping = limitedToClass(10)

export const isOver = (response: Response) =>
  new Promise<void>((over) => (response.destroyed ? over() : response.once('close', over)))

/**
 * Receives the JSON of a request. A long one stays in memory until it is stored: a whole class may send theirs at once, the
 * next ones of that household wait on the way. Films and photos go to the disk as they come.
 */
export async function receiveJSON(request: Request, response: Response, longest: number): Promise<unknown> {
  const length = Number(request.headers['content-length'] ?? longest)
  if (length > longest) throw tooLong(longest)
  if (length > short)
    await new Promise<void>((begin) => {
      void keeping(async () => {
        begin()
        await isOver(response)
      })
    })
  const json = await receive(request, longest)
  await giveWay()
  // who left before a long text was read still has it, and sends it again
  if (length > short && request.socket.destroyed) throw hungUp()
  try {
    return json.length > 0 ? readJSON(json) : {}
  } catch (error) {
    throw new Refusal(400, codeOf(error), String(error))
  }
}

async function receive(request: Request, longest: number): Promise<Buffer> {
  const pieces: Buffer[] = []
  let length = 0
  try {
    for await (const piece of request.iterator({ destroyOnReturn: false })) {
      length += piece.length
      if (length > longest) break
      pieces.push(piece)
    }
  } catch {
    throw hungUp()
  }
  if (length <= longest) return Buffer.concat(pieces)
  request.resume()
  throw tooLong(longest)
}

const hungUp = () => new Refusal(499, 'upload_aborted', 'Whoever sent it has hung up')
const tooLong = (longest: number) =>
  new Refusal(413, 'record_too_long', `No more than ${longest} bytes are taken`)
