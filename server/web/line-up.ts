import { setImmediate as nextRound } from 'node:timers/promises'
import type { NextFunction, Request, Response } from 'express'
import { callerOf } from '../rights/credentials.ts'
import { limited, limitedToClass, workFor } from '../store/disk/queues.ts'
import { giveWay } from '../store/disk/slices.ts'
import { readJSON } from '../store/transfer/json.ts'

const beginning = limited(1)

/**
 * Lets requests begin one by one, while the steps of those before go on; senders take turns. Whatever a request waits for
 * later, it stands in its sender's line: this is what keeps one person's thousand wishes from holding up everybody.
 */
export function lineUp(req: Request, _res: Response, next: NextFunction) {
  const { from, person } = callerOf(req)
  void workFor([from, person], async () => {
    await beginning(nextRound)
    if (!req.socket.destroyed) next()
  })
}

const long = 100_000
const keeping = limitedToClass()

/**
 * Each long text stays in memory until it is stored: a whole class may send theirs at once, the next ones of that household
 * wait on the way. Films and photos go to the disk as they come.
 */
export function keepFewLong(req: Request, res: Response, next: NextFunction) {
  if (!req.is('application/json') || Number(req.headers['content-length']) < long) return next()
  void keeping(async () => {
    if (req.socket.destroyed) return
    const isOver = new Promise((resolve) => res.once('close', resolve))
    next()
    await isOver
  })
}

/** Reads the JSON that has arrived: a long one takes its time. */
export async function readBody(req: Request, _res: Response, next: NextFunction) {
  if (!Buffer.isBuffer(req.body)) return next()
  await giveWay()
  // who left before a long text was read still has it, and sends it again
  if (req.body.length >= long && req.socket.destroyed) return
  try {
    req.body = req.body.length > 0 ? readJSON(req.body) : {}
  } catch (error) {
    return next(Object.assign(error as Error, { status: 400 }))
  }
  next()
}
