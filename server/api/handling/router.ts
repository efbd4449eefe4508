import type { NextFunction, Request, Response } from 'express'
import { codeOf } from '#common/errors.ts'
import { folderLine } from '#common/paths.ts'
import type { Fields } from '#common/records.ts'
import { dev } from '../../log/dev-log.ts'
import { notices } from '../../notices.ts'
import { callerOf, personOf, type Caller } from '../../rights/credentials.ts'
import { Refusal } from '../../rights/refusal.ts'
import { underWay } from '../../rights/under-way.ts'
import { asRecord } from '../../store/transfer/json.ts'
import { turnAway } from '../../store/transfer/turn-away.ts'
import { short, withJSON } from './body.ts'
import { demandUnmoved, sameFolder } from './moved.ts'
import { matcher, segmentsOf, type Place } from './place.ts'
import { runOnce } from './repeats.ts'

/** One request, as checks and handlers see it. */
export interface Call {
  place: Place
  caller: Caller
  /** The JSON body; an empty record when there is none. */
  body: Fields
  /** Whether that takes so much room that few are in memory at once. */
  is_long: boolean
  request: Request
  response: Response
  /** Runs the checks of its route. */
  demand: () => Promise<void>
  /** Hands the request to what is served outside the table. */
  next: () => void
}

/** Lets a request pass or fails with a `Refusal`. */
export type Check = (call: Call) => Promise<void>
export type Handler = (call: Call) => unknown

export interface Route {
  method: string
  match: ReturnType<typeof matcher>
  checks: Check[]
  handler: Handler
  /** How many bytes of JSON it takes. */
  longest: number
}

const route =
  (method: string) =>
  (pattern: string, checks: Check[], handler: Handler, longest = short): Route => {
    return { method, match: matcher(pattern), checks, handler, longest }
  }

export const get = route('GET')
export const post = route('POST')
export const patch = route('PATCH')
export const remove = route('DELETE')

/** For the few routes without a check: the reason stands in the table. */
export const open = (_why_nobody_is_refused: string): Check[] => []

/** For addresses that only the client can make sense of. */
export const passOn: Handler = ({ next }) => next()

export const untilClosed = (response: Response) =>
  new Promise<void>((closed) => (response.destroyed ? closed() : response.once('close', closed)))

/** Whose work or answer is not over yet. */
const under_way = new Set<{ call: Call }>()

/** Remembers who asked for some work until it is over, which may be long after they have hung up. */
export async function follow(call: Call, work: Promise<unknown>) {
  const entry = { call }
  under_way.add(entry)
  await work.catch(() => {})
  under_way.delete(entry)
}

// A thief could prepare changes that land long after the password has changed, or keep an upload or a download waiting until
// then. Who logs out still gets their film.
notices.on('loginsEnded', (account) => {
  for (const { call } of under_way) {
    const { caller, request, response } = call
    if (!account || caller.person !== account || personOf(caller)) continue
    caller.person = undefined
    if (!request.complete || response.headersSent) response.destroy()
  }
})

/**
 * What waits keeps its room: a body that has come, and a request whose sender has hung up. Somebody may have a thousand
 * accounts, so each has no more besides than a browser sends at once.
 */
const waiting = underWay(5000, 6)
/** Bytes of a body that count as one more: a list of names takes fifty times its length until all are looked for. */
const room = 1000

/** Runs the first route that a request matches, once its checks have let it pass. */
export function serve(routes: Route[]) {
  return async (request: Request, response: Response, next: NextFunction) => {
    try {
      const segments = segmentsOf(request.path)
      if (!segments) throw new Refusal(400, 'invalid_path')
      const method = request.method === 'HEAD' ? 'GET' : request.method
      for (const { method: wanted, match, checks, handler, longest } of routes) {
        const place = method === wanted && match(segments)
        if (!place) continue
        const caller = callerOf(request)
        // visitors may be a whole class: what one of them wants in a space keeps nobody from another space, or from a login.
        // Somebody may have thousands of projects, so these don't count apart.
        const own = caller.person ?? `${method} ${folderLine(place.path_to_folder).at(-1)}`
        const whose = [caller.from, `${caller.from} ${own}`] as const
        if (waiting.isTooMuch(whose)) return turnAway(response, request.socket)
        const demand = async () => {
          try {
            for (const check of [sameFolder, ...checks]) await check(call)
          } catch (error) {
            if (codeOf(error) === 'ENOENT') await demandUnmoved(call)
            throw error
          }
        }
        const call: Call = { place, caller, body: {}, is_long: false, request, response, demand, next }
        void follow(call, untilClosed(response))
        const answer = async () => {
          await demand()
          return handler(call)
        }
        const work = runOnce(call, async () => {
          // whoever only reads needs no body, which would count as one that waits
          if (method === 'GET' || !request.is('application/json')) return answer()
          return withJSON(call, longest, async (read, bytes) => {
            // thousands may have come while this one was on its way
            if (waiting.isTooMuch(whose)) return turnAway(response, request.socket)
            const work = async () => {
              call.body = request.body = asRecord(await read())
              try {
                return await answer()
              } finally {
                // nobody knows when the answer will be read
                call.body = request.body = {}
              }
            }
            return waiting.count(whose, work(), 1 + Math.floor(bytes / room))
          })
        })
        void follow(call, work)
        void untilClosed(response).then(() => waiting.count(whose, work).catch(() => {}))
        return await work
      }
      // an unknown address shows the page, which explains it better
      if (method === 'GET') return next()
      throw new Refusal(404, 'not_found')
    } catch (error) {
      if (!(error instanceof Refusal)) return next(error)
      // who has hung up is no problem of the server
      if (error.status !== 499) dev.error(error.message)
      response.status(error.status).json({ code: error.code, err_infos: error.err_infos })
    }
  }
}
