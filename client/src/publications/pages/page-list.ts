import type { PageEntry } from '#common/publications.ts'
import { stepsBy } from '@/kit/lists/order.ts'

/** Six characters from 0 to 9 and a to z. */
export const newPageId = () =>
  Array.from({ length: 6 }, () => Math.floor(Math.random() * 36).toString(36)).join('')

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
