import { isWithin, movedAlong } from '#common/paths.ts'
import type { KnownFolder } from '#common/notices.ts'
import type { ContentPath } from '#common/records.ts'
import { api } from '../api.ts'
import { hub, type HubEvents } from '../hub.ts'

/** Every folder that went or closed while this page was open, perhaps with somebody at work in it. */
const departures: HubEvents['folder.left'][] = []
for (const event of ['folder.removed', 'folder.left', 'folder.closed'] as const)
  hub.on(event, (departure) => void departures.push(departure))

interface Place {
  path: ContentPath
  /** Up to which number of departures it is known to be there. */
  since: number
  lost?: KnownFolder
  is_gone: boolean
}

/**
 * Tells from now on where something is that lies at the path, for what outlasts the screen on which it was made: another
 * folder may get the path meanwhile. It `isGone` once its folder was removed, or closed to this person.
 *
 * Once this page may know another folder there, the former one is `lost`, and only the server can say where it is. So
 * whatever is sent goes to the place that is `found`, which fails for a folder that was removed.
 */
export function followPath(path: ContentPath, lost?: KnownFolder) {
  if (!lost) path = api.placeNow(path)
  let start = departures.length
  let since = (lost ?? api.knownFolder(path))?.heard ?? 0
  const now = () =>
    departures.slice(start).reduce<Place>(
      (now, { path: from, moved_to, heard, until = heard ?? Infinity, since = now.since }) => {
        // another one left that was there before
        if (!isWithin(now.path, from) || now.since > until) return now
        // it may well be there still
        if (heard !== undefined) return { ...now, lost: now.lost ?? { path: from, heard } }
        if (!moved_to) return { ...now, is_gone: true }
        return now.lost ? now : { ...now, path: movedAlong(now.path, from, moved_to), since }
      },
      { path, since, lost, is_gone: false },
    )
  async function found(): Promise<ContentPath> {
    const { path: last, lost: known } = now()
    if (!known) return last
    path = await api.findPlace({ path: last, known })
    lost = undefined
    start = departures.length
    since = api.knownFolder(path)?.heard ?? 0
    return path
  }
  return Object.assign(() => now().path, { isGone: () => now().is_gone, lost: () => now().lost, found })
}

export type Followed = ReturnType<typeof followPath>

/** Makes one thing for each path, which is found at the path's new place once its folder has moved. */
export function onePerPath<Made extends { pathNow: Followed }>(make: (path: ContentPath) => Made) {
  const all: Made[] = []
  return function at(path: ContentPath): Made {
    const place = api.placeNow(path)
    const known = all.find(({ pathNow }) => pathNow() === place && !pathNow.lost())
    if (known) return known
    const made = make(path)
    all.push(made)
    return made
  }
}
