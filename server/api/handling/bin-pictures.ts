import type { ContentPath, Fields } from '#common/records.ts'
import { keyOf } from '../../store/address-keys.ts'

/** The records of a bin, with addresses of their pictures that open without a login. */
export function withOpenPictures<Record extends Fields>(path_to_bin: ContentPath, items: Record[]): Record[] {
  const key = `bin_key=${keyOf(path_to_bin)}`

  const addKey = (pictures: unknown): unknown =>
    typeof pictures === 'object' && pictures !== null
      ? Object.fromEntries(Object.entries(pictures).map(([size, held]) => [size, addKey(held)]))
      : `${pictures}${String(pictures).includes('?') ? '&' : '?'}${key}`

  const open = <Shown extends Fields>(record: Shown): Shown => {
    const opened: Fields = { ...record }
    for (const name of ['$thumbs', '$cover'])
      if (typeof record[name] === 'object') opened[name] = addKey(record[name])
    if (typeof record.$preview === 'object') opened.$preview = open(record.$preview as Fields)
    return opened as Shown
  }
  return items.map(open)
}
