import { CodedError } from '#common/errors.ts'
import { isWithin } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { patiently } from '../disk/patience.ts'
import { inTurnOfFile } from '../records/turns.ts'
import { hasLeftSince, heardNow, leavePlace, placeNow, placeOfLast } from './departures.ts'
import { readFolderMeta } from './read.ts'

interface Hold {
  path: ContentPath
  /** Where it has gone. */
  to?: ContentPath
  over: Promise<void>
  /** Nothing is being put into it any more: it leaves now. */
  is_going?: boolean
}
/** Folders that are about to leave their place, those that something is being put into, and files that just change. */
const leaving = new Set<Hold>()
const filling = new Set<Hold>()
const changing = new Set<Hold>()

async function hold<T>(list: Set<Hold>, path: ContentPath, work: (hold: Hold) => Promise<T>): Promise<T> {
  const { promise: over, resolve } = Promise.withResolvers<void>()
  const entry = { path, over }
  list.add(entry)
  try {
    return await work(entry)
  } finally {
    list.delete(entry)
    resolve()
  }
}

const allWithin = (list: Set<Hold>, folder: ContentPath) =>
  Promise.all([...list].filter(({ path }) => isWithin(path, folder)).map(({ over }) => over))

/** The move that whoever wants something at a path waits for: nothing is there, or not all of it yet. */
const moveOf = (path: ContentPath, { if_going = false } = {}) =>
  [...leaving].find(
    ({ path: from, to = from, is_going }) =>
      (is_going || !if_going) && (isWithin(path, from) || isWithin(path, to)),
  )

/** Takes a folder from its place to a new one, or to none, by what it is given. */
export type Leave = (
  to: ContentPath | undefined,
  leave: () => Promise<void>,
  changes?: ContentPath,
) => Promise<void>

/**
 * Lets a folder leave its place, once nothing is being put into it. Whoever asks for it waits until `work` has brought
 * along what else belongs to it. To be called before turns are taken, or others would wait in them, too: between two
 * tries, while a program holds the folder, they go on.
 */
export const departure = <T>(from: ContentPath, work: (leave: Leave) => Promise<T>) =>
  patiently(() =>
    hold(leaving, from, async (entry) => {
      await allWithin(filling, from)
      // films may have been copied until now, while people went on writing
      entry.is_going = true
      await allWithin(changing, from)
      return work(async (to, leave, changes) => {
        await leavePlace(from, to, leave, changes)
        entry.to = to
      })
    }),
  )

/**
 * Changes a file in its turn, while its folder can't move. Whoever waits for the turn holds up no move, and fails after it:
 * another folder may have the name by then.
 */
export function changeInPlace<T>(
  path_to_meta: ContentPath,
  change: () => Promise<T>,
  inTurn = inTurnOfFile,
): Promise<T> {
  const { demandThere } = followFolders()
  return inTurn(path_to_meta, async () => {
    for (let move; (move = moveOf(path_to_meta, { if_going: true }));) await move.over
    demandThere(path_to_meta)
    return hold(changing, path_to_meta, change)
  })
}

/**
 * Where the folder is by now that somebody knows at the path who had `heard` that much; nothing when it was removed.
 * Whoever has heard nothing means the one that is there, and without any the last one that was.
 */
export async function whereIs(path: ContentPath, heard?: number): Promise<ContentPath | undefined> {
  for (let move; (move = moveOf(path, { if_going: true }));) await move.over
  if (heard !== undefined) return placeNow(path, heard)
  return readFolderMeta(path).then(
    () => path,
    () => placeOfLast(path),
  )
}

/** From now on, finds folders again that leave their place while long work for them is under way. */
export function followFolders() {
  const start = heardNow()

  const pathNow = (path: ContentPath) => placeNow(path, start)

  /** Another folder may have the address of one that has left, and a classmate's photo of the same name. */
  function demandThere(path: ContentPath, place = path) {
    if (pathNow(path) !== place) throw new CodedError('ENOENT', `${place} has left its place`)
  }

  /** Does short work at the place where something is now; until it is done, nothing around it moves. */
  async function stay<T>(path: ContentPath, work: (path_now: ContentPath) => Promise<T>): Promise<T> {
    for (;;) {
      const path_now = pathNow(path)
      if (path_now === undefined) throw new CodedError('not_found')
      const move = moveOf(path_now)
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
      const heard = heardNow()
      const [outcome] = await Promise.allSettled([work(place)])
      const is_done = outcome.status === 'fulfilled'
      if (!is_done || even_if_done) {
        await whereNow()
        // It may have come back, like a project that somebody moved by mistake.
        if (hasLeftSince(place, heard)) continue
      }
      if (is_done) return outcome.value
      throw outcome.reason
    }
  }

  return { pathNow, demandThere, stay, retry }
}

export type Followed = ReturnType<typeof followFolders>
