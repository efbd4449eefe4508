import { isWithin, movedAlong } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { hub } from '../hub.ts'

/** Every folder that went or closed while this page was open, perhaps with somebody at work in it. */
const departures: { from: ContentPath; to: ContentPath; is_gone: boolean }[] = []
for (const event of ['folder.removed', 'folder.left'] as const)
  hub.on(event, ({ path: from, moved_to, is_hidden }) => {
    // No folder has that name: whichever takes the place gets nothing that was meant for the removed one.
    const nowhere = is_hidden ? from : `${from}~removed`
    departures.push({ from, to: moved_to ?? nowhere, is_gone: !moved_to })
  })
hub.on('folder.closed', ({ path: from }) => void departures.push({ from, to: from, is_gone: true }))

/**
 * Tells from now on where something is that lies at the path, for what outlasts the screen on which it was made: another
 * folder may get the path meanwhile. It `isGone` once its folder was removed, or closed to this person.
 */
export function followPath(path: ContentPath) {
  const start = departures.length
  const now = () =>
    departures.slice(start).reduce(
      (now, { from, to, is_gone }) => {
        if (!isWithin(now.path, from)) return now
        return { path: movedAlong(now.path, from, to), is_gone: now.is_gone || is_gone }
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
