import { inTurn } from '#common/in-turn.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { holdPage } from '@/core/page/hold-page.ts'
import { telling } from '@/core/telling/tell-failure.ts'
import { changeMeta } from '@/kit/saving/change-meta.ts'

/**
 * Changes a list that several people change at once; a step that gives nothing leaves it alone. Answers whether there
 * was something to change. It waits for a connection that breaks: mostly, half of a change is made already. What `removes`
 * something waits neither for that nor for other changes: once the line is back, others may have worked there.
 */
export async function changeList<Entry>({
  record,
  field,
  step,
  removes,
}: {
  record: { $path: ContentPath }
  field: string
  step: (stored: readonly Entry[]) => readonly Entry[] | undefined
  removes?: boolean
}): Promise<boolean> {
  let has_changed = false
  const save = () =>
    changeMeta({
      path: record.$path,
      known: { [field]: (record as Fields)[field] },
      change(stored) {
        const next = step((stored[field] ?? []) as readonly Entry[])
        has_changed = next !== undefined
        return next && { [field]: next }
      },
      patience: removes ? undefined : {},
    })
  await telling(() => (removes ? save() : inTurn(record.$path, save))).finally(holdPage())
  return has_changed
}

/**
 * Where entries go that shall stand before the followers: the first of these that is still there, else the end.
 * Whoever changed the list meanwhile doesn't shift them.
 */
export function placeBefore(names: readonly string[], followers: readonly string[]) {
  const next = followers.find((name) => names.includes(name))
  return next === undefined ? names.length : names.indexOf(next)
}
