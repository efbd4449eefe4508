/*
 * Decides which order folders take in a list, what text a search sees of them and whether a filter
 * lets them through. Sorting returns a new array and leaves the given one alone. Searching and
 * filtering look at one folder at a time, and a tag field that holds no list adds nothing to the
 * searched text.
 */
import type { FolderRecord } from '#common/records.ts'
import { getAuthor } from '@/core/rights.ts'
import { normalizeStringForSearch } from '@/core/values/strings.ts'
import type { PageFilter } from './page-filters.ts'

export type FolderType = 'project' | 'author' | 'publication' | 'space'
/** From each order to the key of its name. */
export const order_names = {
  $date_created: 'date_created',
  $date_modified: 'date_modified',
  alphabetical: 'alphabetical',
} as const
export type OrderKey = keyof typeof order_names

const nameOf = ({ title, name }: FolderRecord): string => title || name || ''
/** Dates travel as texts whose order is that of the moments. */
const newest = (field: string) => (a: FolderRecord, b: FolderRecord) => {
  // A missing date becomes an empty text, which is smaller than any date, so such folders end up
  // last.
  const [one, other] = [String(a[field] ?? ''), String(b[field] ?? '')]
  return one < other ? 1 : Number(one > other) * -1
}

const orders: Record<OrderKey, (a: FolderRecord, b: FolderRecord) => number> = {
  $date_created: newest('$date_created'),
  $date_modified: newest('$date_modified'),
  alphabetical: (a, b) => nameOf(a).localeCompare(nameOf(b)),
}

/** Finished projects come first: they are what others want to see. */
const unfinished = ({ $status }: FolderRecord) => Number($status !== 'finished')

export function sortFolders(folders: FolderRecord[], order_key: OrderKey, folder_type: FolderType) {
  // An unknown order, which a text read from localStorage can be, falls back to the newest first.
  const compare = orders[order_key] ?? orders.$date_created
  if (folder_type !== 'project') return folders.toSorted(compare)
  // The chosen order decides only between two folders that are both finished or both not, where
  // the difference is 0.
  return folders.toSorted((a, b) => unfinished(a) - unfinished(b) || compare(a, b))
}

const entries = (value: unknown): string[] => (Array.isArray(value) ? value : [])
/**
 * A whole run of tags, `&nbsp;` and white space turns into one space, so words on both sides of a
 * tag stay apart.
 */
const withoutMarkup = (text: unknown = '') => String(text).replace(/(<[^<>]*>|&nbsp;|\s)+/g, ' ')

/** Everything that a search looks at, made once, so that typing stays quick among hundreds of folders. */
export function searchedText(folder: FolderRecord, folder_type: FolderType): string {
  const { title, name, description, keywords, machines, materials } = folder
  const texts = {
    project: () => [title, withoutMarkup(description), ...[keywords, machines, materials].flatMap(entries)],
    publication: () => [title],
    space: () => [title, name],
    author: () => [title, name],
  }[folder_type]()
  return normalizeStringForSearch(texts.join('\n'))
}

export function passesFilter(folder: FolderRecord, { filter_type, value }: PageFilter): boolean {
  // The author must be known to the client; being named among contributors or admins isn't enough.
  if (filter_type === 'authors')
    return (
      Boolean(getAuthor(value)) && [folder.$contributors, folder.$admins].flatMap(entries).includes(value)
    )
  const held = folder[filter_type]
  return Array.isArray(held) ? held.includes(value) : held === value
}
