/*
 * Reads a bin, keeps the items that the caller may see and adds a key made from the bin's path to
 * their picture addresses. Reading, filtering and writing all happen in the one function handed to
 * longAnswer, so nothing is read before that function runs.
 */
import type { Bin, ContentPath, Fields } from '#common/records.ts'
import { shownTo } from '../../rights/shown.ts'
import { keyOf } from '../../store/address-keys.ts'
import type { Outcome } from './action.ts'
import { inPieces } from './in-pieces.ts'
import { longAnswer } from './long-answers.ts'
import type { Call } from './router.ts'

/** Answers with a bin as somebody may see it, with addresses of its pictures that open without a login. */
export async function showBin<Item extends Fields>(
  call: Call,
  path_to_bin: ContentPath,
  read: () => Promise<Bin<Item>>,
): Promise<Outcome> {
  const key = `bin_key=${keyOf(path_to_bin)}`

  // Goes down through nested sizes to the addresses: 'a.jpg' becomes 'a.jpg?bin_key=…', and
  // 'a.jpg?v=2' becomes 'a.jpg?v=2&bin_key=…'.
  const addKey = (pictures: unknown): unknown =>
    typeof pictures === 'object' && pictures !== null
      ? Object.fromEntries(Object.entries(pictures).map(([size, held]) => [size, addKey(held)]))
      : `${pictures}${String(pictures).includes('?') ? '&' : '?'}${key}`

  const open = <Shown extends Fields>(record: Shown): Shown => {
    // A copy, so that the keys don't get into the record that was read.
    const opened: Fields = { ...record }
    for (const name of ['$thumbs', '$cover'])
      if (typeof record[name] === 'object') opened[name] = addKey(record[name])
    if (typeof record.$preview === 'object') opened.$preview = open(record.$preview as Fields)
    return opened as Shown
  }
  const write = async () => {
    const { items, ...bin } = await read()
    const shown = (await shownTo(call.caller.person, items)).map(open)
    // The bin's JSON loses its closing brace, so that the items can follow as its last field; ']}'
    // closes both.
    return inPieces(call, `${JSON.stringify(bin).slice(0, -1)},"items":[`, shown, ']}')
  }
  return { json: await longAnswer(call, write) }
}
