import { CodedError } from '#common/errors.ts'
import { isWithin, movedAlong } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { moment } from '../../notices.ts'
import { binName } from '../schema.ts'

export interface Departure {
  from: ContentPath
  /** Removed folders go to a bin, or nowhere. */
  to: ContentPath | undefined
  at: number
}

/** Every folder that left its place since the server started, in order: a few bytes for each. */
export const departures: Departure[] = []
export const noteDeparture = (from: ContentPath, to: ContentPath | undefined) =>
  departures.push({ from, to, at: moment() })

/** Where something is after these departures; nothing when it was removed. */
export function follow(path: ContentPath, departures: Departure[]): ContentPath | undefined {
  let path_now: ContentPath | undefined = path
  for (const { from, to } of departures)
    if (path_now !== undefined && isWithin(path_now, from)) path_now = to && movedAlong(path_now, from, to)
  return path_now?.split('/').includes(binName()) ? undefined : path_now
}

interface Hold {
  path: ContentPath
  over: Promise<void>
}
/** Folders that are about to leave their place, and those that something is just being put into. */
const leaving = new Set<Hold>()
const filling = new Set<Hold>()

async function hold<T>(list: Set<Hold>, path: ContentPath, work: () => Promise<T>): Promise<T> {
  const { promise: over, resolve } = Promise.withResolvers<void>()
  const entry = { path, over }
  list.add(entry)
  try {
    return await work()
  } finally {
    list.delete(entry)
    resolve()
  }
}

/**
 * Lets a folder leave its place, once nothing is being put into it; `leave` gives its new path, if it has one. To be
 * called before turns are taken, or others would wait in them, too.
 */
export const departure = <To extends ContentPath | void>(from: ContentPath, leave: () => Promise<To>) =>
  hold(leaving, from, async () => {
    await Promise.all([...filling].filter(({ path }) => isWithin(path, from)).map(({ over }) => over))
    const to = await leave()
    noteDeparture(from, to ?? undefined)
    return to
  })

/** Resolves when no folder around the path is about to leave. */
export async function settled(path: ContentPath) {
  for (let move; (move = [...leaving].find(({ path: from }) => isWithin(path, from)));) await move.over
}

/** From now on, finds folders again that leave their place while long work for them is under way. */
export function followFolders() {
  const start = departures.length

  const pathNow = (path: ContentPath) => follow(path, departures.slice(start))

  /** Does short work at the place where something is now; until it is done, nothing around it moves. */
  async function stay<T>(path: ContentPath, work: (path_now: ContentPath) => Promise<T>): Promise<T> {
    for (;;) {
      const path_now = pathNow(path)
      if (path_now === undefined) throw new CodedError('not_found')
      const move = [...leaving].find(({ path: from }) => isWithin(path_now, from))
      if (!move) return hold(filling, path_now, () => work(path_now))
      await move.over
    }
  }

  /** Does longer work there, which keeps nobody from moving it: what failed because of that is done again. */
  async function retry<T>(
    path: ContentPath,
    work: (path_now: ContentPath) => Promise<T>,
    { even_if_done = false } = {},
  ): Promise<T> {
    const whereNow = () => stay(path, async (path_now) => path_now)
    for (;;) {
      const place = await whereNow()
      const known = departures.length
      const [outcome] = await Promise.allSettled([work(place)])
      const is_done = outcome.status === 'fulfilled'
      if (!is_done || even_if_done) {
        await whereNow()
        // It may have come back, like a project that somebody moved by mistake.
        if (departures.slice(known).some(({ from }) => isWithin(place, from))) continue
      }
      if (is_done) return outcome.value
      throw outcome.reason
    }
  }

  return { pathNow, stay, retry }
}

export type Followed = ReturnType<typeof followFolders>
