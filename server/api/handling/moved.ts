import { folderLine, isWithin, movedAlong } from '#common/paths.ts'
import { known_folder_header, type KnownFolder, type Moved } from '#common/notices.ts'
import type { ContentPath } from '#common/records.ts'
import { isPublication } from '#common/rights.ts'
import { mayFollow } from '../../rights/allow.ts'
import type { Caller } from '../../rights/credentials.ts'
import { hasInstancePassword } from '../../rights/instance-passwords.ts'
import { Refusal } from '../../rights/refusal.ts'
import { heardNow, readFolderMeta, whereIs } from '../../store/folder.ts'
import type { Call, Check } from './router.ts'

/**
 * Refuses what was meant for a folder that left its place since the sender read it there: another one may have taken
 * the address.
 */
export const sameFolder: Check = async (call) => {
  const { path, heard } = knownFolder(call)
  if (path && (await whereIs(path, heard)) !== path) throw await refusalOf(path, call.caller, heard)
}

/** To be called when something was missing: its folder may have moved before the request came, or since. */
export async function demandUnmoved(call: Call) {
  const refusal = await refusalOf(call.place.path_to_folder, call.caller, knownFolder(call).heard)
  if (refusal.err_infos) throw refusal
}

/** The folder around its place that the sender had read. */
function knownFolder({ place, request }: Call): Partial<KnownFolder> {
  const known = request.headers[known_folder_header]
  if (known === undefined) return {}
  try {
    const { path, heard } = JSON.parse(decodeURIComponent(String(known)))
    const is_known = typeof path === 'string' && isWithin(place.path_to_folder, path)
    return is_known && typeof heard === 'number' ? { path, heard } : {}
  } catch {
    return {}
  }
}

/** Says that a folder isn't there and, to those who may open it, where it went. */
export async function refusalOf(path_to_folder: ContentPath, caller: Caller, heard?: number) {
  const refusal = new Refusal(404, 'not_found', `No folder ${path_to_folder}`)
  const is_let_in = await hasInstancePassword(caller)
  const up_to_now = heardNow()
  // the whole project is told rather than a publication in it
  for (const from of folderLine(path_to_folder).toReversed()) {
    const to = await whereIs(from, heard)
    if (to === from) continue
    const shows = async (to: ContentPath) =>
      (is_let_in && (await mayFollow(to, caller.person))) || isShared(movedAlong(path_to_folder, from, to))
    const moved_to = to && (await shows(to)) ? to : undefined
    // strangers learn of nothing that they can't see
    if (moved_to || (is_let_in && to && heard !== undefined))
      refusal.err_infos = { moved: { path_to_folder: from, moved_to, heard: up_to_now } } satisfies Moved
    break
  }
  return refusal
}

/** Its link hangs on walls, also for those who don't know the place's password. */
const isShared = async (path: ContentPath) =>
  isPublication(path) && (await readFolderMeta(path).catch(() => undefined))?.$public === true
