import { isWithin, movedAlong } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { hub } from '../hub.ts'

/** Every folder that went or closed while this page was open, perhaps with somebody at work in it. */
const departures: { from: ContentPath; to?: ContentPath }[] = []
for (const event of ['folder.removed', 'folder.left'] as const)
  hub.on(event, ({ path: from, moved_to: to }) => void departures.push({ from, to }))
hub.on('folder.closed', ({ path: from }) => void departures.push({ from }))

/**
 * Tells from now on where something is that lies at the path, for what outlasts the screen on which it was made: another
 * folder may get the path meanwhile. It `isGone` once its folder was removed, or closed to this person.
 */
export function followPath(path: ContentPath) {
  const start = departures.length
  const now = () =>
    departures.slice(start).reduce(
      (now, { from, to }) => {
        if (!isWithin(now.path, from)) return now
        return to ? { ...now, path: movedAlong(now.path, from, to) } : { ...now, is_gone: true }
      },
      { path, is_gone: false },
    )
  return Object.assign(() => now().path, { isGone: () => now().is_gone })
}

export type Followed = ReturnType<typeof followPath>

/** Makes one thing for each path, which is found at the path's new place once its folder has moved. */
export function onePerPath<Made extends { pathNow: () => ContentPath }>(make: (path: ContentPath) => Made) {
  const all: Made[] = []
  return function at(path: ContentPath): Made {
    const known = all.find((one) => one.pathNow() === path)
    if (known) return known
    const made = make(path)
    all.push(made)
    return made
  }
}
