import type { PageEntry } from '#common/publications.ts'
import { getRandomString } from '@/core/values/strings.ts'
import { stepsBy } from '@/kit/lists/order.ts'

export const newPageId = () => getRandomString(6)

const by_id = stepsBy((page: PageEntry) => page.id)

/** Steps on the pages of a publication as they are stored. */
export const steps = {
  ...by_id,

  /** The copy follows its source. */
  copied: (id: string, new_id: string) => (pages: readonly PageEntry[]) => {
    const place = pages.findIndex((page) => page.id === id)
    if (place === -1) return undefined
    return by_id.insertBefore({ ...pages[place]!, id: new_id }, pages[place + 1]?.id)(pages)
  },
}
