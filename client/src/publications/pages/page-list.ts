import type { PageEntry } from '#common/publications.ts'
import { stepsBy } from '@/kit/lists/order.ts'

/** Six characters from 0 to 9 and a to z. */
export const newPageId = () =>
  Array.from({ length: 6 }, () => Math.floor(Math.random() * 36).toString(36)).join('')

/** Steps on the pages of a publication as they are stored. */
export const steps = {
  ...stepsBy((page: PageEntry) => page.id),

  /** The copy follows its source. */
  copied: (id: string, new_id: string) => (pages: readonly PageEntry[]) => {
    const place = pages.findIndex((page) => page.id === id)
    return place === -1 ? undefined : pages.toSpliced(place + 1, 0, { ...pages[place]!, id: new_id })
  },
}
