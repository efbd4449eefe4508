import type { IncomingMessage } from 'node:http'
import type { Readable } from 'node:stream'
import type { NextFunction, Request, Response } from 'express'
import { householdOf } from './network.ts'

/** What waits in memory until somebody outside reads it, or sends the rest. */
export interface Unread {
  household: string
  /** Bytes. */
  length: () => number
  /** Ends the connection, and lets go of what waits. */
  drop: () => void
}

/** The first one was left for the longest. */
export const unread = new Set<Unread>()

/** Bytes. A school that opens its longest lists, or pastes its longest texts, all at once is far below. */
export const allowed = { unread: 500_000_000 }

/** Bytes. Lines that are hardly used leave no more. */
const little = 10_000

const lengthOf = (some: Iterable<Unread>) => {
  let sum = 0
  for (const one of some) sum += one.length()
  return sum
}

/**
 * Who asks on and on but reads nothing, or sends what never ends, would fill the memory: when there is too much, what was left
 * for the longest goes, of the household that leaves the most. Others may sit behind a slow line, or have paused a film.
 */
export function dropExcess() {
  let size = lengthOf(unread)
  if (size <= allowed.unread) return
  // one text that hundreds of windows wait for is there once, but over encrypted lines once for each: only the size of the
  // whole program tells, which has as much for itself
  if (process.memoryUsage.rss() <= 2 * allowed.unread) return
  const long = [...unread].filter((one) => one.length() > little)
  const households = [...Map.groupBy(long, ({ household }) => household).values()]
  const [greediest = []] = households.sort((one, other) => lengthOf(other) - lengthOf(one))
  for (const one of greediest) {
    if (size <= allowed.unread) return
    size -= one.length()
    unread.delete(one)
    one.drop()
  }
}

/** Bytes that each piece takes besides, until the last has come: it may be a single letter. */
export const room_of_a_piece = 500

/** Bytes that wait in memory for the rest of each request, for their turn, or until more of its answer is read. */
const held = new WeakMap<IncomingMessage, number>()

export const heldFor = (request: IncomingMessage): number => held.get(request) ?? 0
export const hold = (request: IncomingMessage, bytes: number) =>
  void held.set(request, heldFor(request) + bytes)

export const countPiece = (request: IncomingMessage, { length }: Buffer) =>
  hold(request, length + room_of_a_piece)

/** Counts requests that are half sent, and then their answers. */
export function forgetUnread(req: Request, res: Response, next: NextFunction) {
  const length = () => heldFor(req)
  const answer: Unread = { household: householdOf(req), length, drop: () => res.destroy() }
  unread.add(answer)
  const { send } = res
  // it is packed only as fast as it is read
  res.send = (body) => {
    const length = Number(body?.length) || 0
    answer.length = () => length
    return send.call(res, body)
  }
  res.once('prefinish', () => (answer.length = () => res.writableLength))
  // of films and archives, the next pieces wait as well
  res.once('pipe', (source: Readable) => {
    answer.length = () => length() + res.writableLength + source.readableLength
  })
  // who has just taken a piece is last
  res.on('drain', () => unread.delete(answer) && unread.add(answer))
  res.once('close', () => unread.delete(answer))
  next()
}
