import type { ServerResponse } from 'node:http'
import type { NextFunction, Request, Response } from 'express'

/** Bytes. A school that opens its longest lists all at once is far below. */
const MOST = 500_000_000

/** Answers that are complete and wait in memory until their receivers take them, the oldest first. */
const unread = new Set<ServerResponse>()

/**
 * Who asks on and on but reads nothing would fill the memory with answers: when there are too many, the one that was left for
 * the longest goes.
 */
export const forgetUnread =
  (most = MOST) =>
  (_req: Request, res: Response, next: NextFunction) => {
    res.once('prefinish', () => {
      unread.add(res)
      let size = 0
      for (const { writableLength } of unread) size += writableLength
      for (const answer of unread) {
        if (size <= most) break
        size -= answer.writableLength
        answer.destroy()
      }
    })
    res.once('close', () => unread.delete(res))
    next()
  }
