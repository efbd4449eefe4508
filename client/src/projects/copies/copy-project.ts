/*
 * Sends one request for each of three modes, with the title in `new_meta`, and passes on the
 * promise of the new path. `where`, the two paths, goes along unchanged.
 */
import type { ContentPath, Fields } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { setDefaultContentAdmins } from '@/core/rights.ts'

export type CopyMode = 'duplicate' | 'move' | 'remix'

/** Copies, moves or remixes a project, and answers with its new path. */
export function copyProject({
  mode,
  title,
  ...where
}: {
  mode: CopyMode
  title: string
  path: ContentPath
  path_to_destination_type: ContentPath
}): Promise<ContentPath> {
  const new_meta: Fields = { title }
  if (mode === 'duplicate') return api.copyFolder({ ...where, new_meta })
  // Shares its call with a duplicate; `remove_source: true` is what asks for the original to go.
  if (mode === 'move')
    return api.copyFolder({ ...where, new_meta, is_copy_or_move: 'move', remove_source: true })
  return api.remixFolder({
    ...where,
    new_meta: { ...new_meta, $admins: setDefaultContentAdmins(), $contributors: '' },
  })
}
