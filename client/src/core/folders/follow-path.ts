import { codeOf } from '#common/errors.ts'
import { isWithin, movedAlong } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { hub } from '../hub.ts'
import { isMissing } from '../telling/missing.ts'
import { wait } from '../values/wait.ts'

/** The server refuses what is sent to a folder's old place a little before it tells that the folder moved. */
const NOTICE_MAY_TAKE = 1000

/** Every folder that was moved while this page was open, perhaps with somebody at work in it. */
const moves: { from: ContentPath; to: ContentPath }[] = []

hub.on('folder.removed', ({ path: from, moved_to: to }) => {
  if (to) moves.push({ from, to })
})

/** Tells from now on where something is that lies at the path; another folder may get the path meanwhile. */
export function followPath(path: ContentPath): () => ContentPath {
  const first_move = moves.length
  return () =>
    moves
      .slice(first_move)
      .reduce((now, { from, to }) => (isWithin(now, from) ? movedAlong(now, from, to) : now), path)
}

/** Whether a request to the path failed because what lay there has moved. */
export async function cameLate(error: unknown, sent_to: ContentPath, pathNow: () => ContentPath) {
  if (isMissing(codeOf(error)) && pathNow() === sent_to) await wait(NOTICE_MAY_TAKE)
  return pathNow() !== sent_to
}

/** Makes one thing for each path, which is found at the path's new place once its folder has moved. */
export function onePerPath<Made extends { pathNow: () => ContentPath }>(make: (path: ContentPath) => Made) {
  const all: Made[] = []
  function at(path: ContentPath): Made {
    const known = all.find((one) => one.pathNow() === path)
    if (known) return known
    const made = make(path)
    all.push(made)
    return made
  }
  return { all, at }
}
