import { folderLine, isWithin } from '#common/paths.ts'
import { known_folder_header, type KnownFolder, type Moved } from '#common/notices.ts'
import type { ContentPath } from '#common/records.ts'
import { mayOpen } from '../../rights/allow.ts'
import type { Caller } from '../../rights/credentials.ts'
import { hasInstancePassword } from '../../rights/instance-passwords.ts'
import { Refusal } from '../../rights/refusal.ts'
import { whereIs } from '../../store/folder.ts'
import type { Call, Check } from './router.ts'

/**
 * Refuses what was meant for a folder that left its place since the sender read it there: another one may have taken
 * the address.
 */
export const sameFolder: Check = async ({ place, caller, request }: Call) => {
  const { path, read_at } = knownFolder(request.headers[known_folder_header])
  if (!path || !isWithin(place.path_to_folder, path)) return
  if ((await whereIs(path, read_at)) !== path) throw await refusalOf(path, caller, read_at)
}

function knownFolder(text: string | string[] | undefined): Partial<KnownFolder> {
  try {
    const { path, read_at } = JSON.parse(decodeURIComponent(String(text)))
    return typeof path === 'string' && typeof read_at === 'number' ? { path, read_at } : {}
  } catch {
    return {}
  }
}

/** Says that a folder isn't there and, to those who may open it, where it went. */
export async function refusalOf(path_to_folder: ContentPath, caller: Caller, read_at?: number) {
  const refusal = new Refusal(404, 'not_found', `No folder ${path_to_folder}`)
  if (!(await hasInstancePassword(caller))) return refusal
  // the whole project is told rather than a publication in it
  for (const from of folderLine(path_to_folder).toReversed()) {
    const to = await whereIs(from, read_at)
    if (to === from) continue
    const moved_to = to && (await opens(to, caller.person)) ? to : undefined
    // strangers learn of nothing that they can't see
    if (moved_to || (to && read_at))
      refusal.err_infos = { moved: { path_to_folder: from, moved_to } } satisfies Moved
    break
  }
  return refusal
}

const opens = (path_to_folder: ContentPath, person: ContentPath | undefined) =>
  mayOpen({ path_to_folder, person }).catch(() => false)
