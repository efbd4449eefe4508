import { isWithin, movedAlong } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { hub } from './hub.ts'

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
