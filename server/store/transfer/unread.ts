import type { ServerResponse } from 'node:http'
import type { Readable } from 'node:stream'
import type { NextFunction, Request, Response } from 'express'
import { householdOf } from './network.ts'

/** Bytes. A school that opens its longest lists all at once is far below. */
const MOST = 500_000_000

interface Unread {
  household: string
  length: () => number
}

/** Answers that wait in memory until their receivers take them. Who has just taken a piece is last. */
const unread = new Map<ServerResponse, Unread>()

const lengthOf = (answers: Iterable<[unknown, Unread]>) => {
  let sum = 0
  for (const [, { length }] of answers) sum += length()
  return sum
}

/**
 * Who asks on and on but reads nothing would fill the memory with answers: when there are too many, those go that were left for
 * the longest in the household that leaves the most. Others may sit behind a slow line, or have paused a film.
 */
export const forgetUnread =
  (most = MOST) =>
  (req: Request, res: Response, next: NextFunction) => {
    const household = householdOf(req)
    const keep = (length: () => number) => {
      // who left before it was ready will never take it
      if (res.destroyed) return
      unread.set(res, { household, length })
      let size = lengthOf(unread)
      if (size <= most) return
      const households = [...Map.groupBy(unread, ([, answer]) => answer.household).values()]
      const [greediest] = households.toSorted((one, other) => lengthOf(other) - lengthOf(one))
      for (const [answer, { length }] of greediest!) {
        if (size <= most) break
        size -= length()
        answer.destroy()
      }
    }
    const { send } = res
    // it is packed only as fast as it is read
    res.send = (body) => {
      const length = Number(body?.length) || 0
      keep(() => length)
      return send.call(res, body)
    }
    res.once('prefinish', () => keep(() => res.writableLength))
    // of films and archives, the next pieces wait as well
    res.once('pipe', (source: Readable) => keep(() => res.writableLength + source.readableLength))
    res.on('drain', () => {
      const answer = unread.get(res)
      if (answer && unread.delete(res)) unread.set(res, answer)
    })
    res.once('close', () => unread.delete(res))
    next()
  }
