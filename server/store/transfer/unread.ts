import type { ServerResponse } from 'node:http'
import type { Readable } from 'node:stream'
import type { NextFunction, Request, Response } from 'express'

/** Bytes. A school that opens its longest lists all at once is far below. */
const MOST = 500_000_000

/** Answers that wait in memory until their receivers take them, with their length. Who has just taken a piece is last. */
const unread = new Map<ServerResponse, () => number>()

/**
 * Who asks on and on but reads nothing would fill the memory with answers: when there are too many, the one that was left for
 * the longest goes.
 */
export const forgetUnread =
  (most = MOST) =>
  (_req: Request, res: Response, next: NextFunction) => {
    const keep = (length: () => number) => {
      // who left before it was ready will never take it
      if (res.destroyed) return
      unread.set(res, length)
      let size = 0
      for (const lengthOf of unread.values()) size += lengthOf()
      for (const [answer, lengthOf] of unread) {
        if (size <= most) break
        size -= lengthOf()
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
    res.once('pipe', (source: Readable) => {
      const length = () => res.writableLength + source.readableLength
      keep(length)
      res.on('drain', () => unread.delete(res) && unread.set(res, length))
    })
    res.once('close', () => unread.delete(res))
    next()
  }
