import type { Bin, ContentPath, Fields } from '#common/records.ts'
import { shownTo } from '../../rights/shown.ts'
import { keyOf } from '../../store/address-keys.ts'

/** A bin as somebody may see it, with addresses of its pictures that open without a login. */
export async function shownBin<Item extends Fields>(
  person: ContentPath | undefined,
  path_to_bin: ContentPath,
  { items, ...bin }: Bin<Item>,
): Promise<Bin<Item>> {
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
  return { ...bin, items: (await shownTo(person, items)).map(open) }
}
