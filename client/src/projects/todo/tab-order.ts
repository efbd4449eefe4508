import { lastSegment } from '#common/paths.ts'
import type { FolderRecord } from '#common/records.ts'

const slugOf = ({ $path }: FolderRecord) => lastSegment($path)
const nameOf = (list: FolderRecord) => list.title || slugOf(list)

/** The lists in the order that people gave them, then the others by title. */
export function inTabOrder(lists: readonly FolderRecord[], order: readonly string[]): FolderRecord[] {
  const ordered = [...new Set(order)].flatMap((slug) => lists.find((list) => slugOf(list) === slug) ?? [])
  const others = lists.filter((list) => !ordered.includes(list))
  others.sort((a, b) =>
    nameOf(a).localeCompare(nameOf(b), undefined, { sensitivity: 'base', ignorePunctuation: true }),
  )
  return [...ordered, ...others]
}
