import { isWithin, joinPath } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { pastEvents, type PastEvent } from '../../log/past-events.ts'
import { getBinFolder } from '../paths.ts'
import { departures, follow, settled, type Departure } from './follow.ts'

/** What left before this server started. The journal is read when somebody asks for the first time. */
let earlier: Promise<Departure[]> | undefined

/**
 * Where the folder is by now that lay at the path at a moment, by the clock of `moment()`; without one, the folder that
 * left the path last. Nothing when it was removed.
 */
export async function whereIs(path: ContentPath, at?: number): Promise<ContentPath | undefined> {
  await settled(path)
  const asks_back = at === undefined || at < performance.timeOrigin
  const all = asks_back ? [...(await (earlier ??= readEarlier())), ...departures] : departures
  const start =
    at === undefined
      ? all.findLastIndex(({ from }) => isWithin(path, from))
      : all.findIndex((departure) => departure.at > at)
  return start === -1 ? path : follow(path, all.slice(start))
}

async function readEarlier(): Promise<Departure[]> {
  const events = await pastEvents([
    'copy_folder',
    'remove_folder',
    'remove_folders',
    'restore_folder_from_bin',
  ]).catch(() => [])
  return events.flatMap(({ at, ...event }) => departuresOf(event).map((departure) => ({ ...departure, at })))
}

function departuresOf({ event, details }: Omit<PastEvent, 'at'>): Omit<Departure, 'at'>[] {
  const removed = (from: ContentPath, moved_to?: ContentPath) => ({
    from,
    to: moved_to ?? getBinFolder(from),
  })
  if (event === 'remove_folder')
    return details.outcome === 'success' ? [removed(details.path_to_folder, details.moved_to)] : []
  if (event === 'remove_folders')
    return (details.success ?? []).map((slug: string) => removed(joinPath(details.path_to_type, slug)))
  if (details.moved_to) return [{ from: details.path_to_source_folder, to: details.moved_to }]
  if (details.restored_folder_path)
    return [{ from: details.path_to_folder_in_bin, to: details.restored_folder_path }]
  return []
}
