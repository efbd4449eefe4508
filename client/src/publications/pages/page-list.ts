import type { PageEntry } from '#common/publications.ts'

/**
 * Steps on the pages of a publication as they are stored, each undefined when there is nothing to change. They name
 * pages by their id: somebody else may have put a page before them meanwhile.
 */
type Step = (pages: readonly PageEntry[]) => readonly PageEntry[] | undefined

/** Six characters from 0 to 9 and a to z. */
export const newPageId = () =>
  Array.from({ length: 6 }, () => Math.floor(Math.random() * 36).toString(36)).join('')

const placeOf = (pages: readonly PageEntry[], id: string | undefined) =>
  pages.findIndex((page) => page.id === id)

/** Before the page named, or last. */
export const insertPage =
  (page: PageEntry, before_id?: string): Step =>
  (pages) => {
    const place = placeOf(pages, before_id)
    return pages.toSpliced(place === -1 ? pages.length : place, 0, page)
  }

/** The copy follows its source. */
export const duplicatePage =
  (id: string, new_id: string): Step =>
  (pages) => {
    const place = placeOf(pages, id)
    return place === -1 ? undefined : pages.toSpliced(place + 1, 0, { ...pages[place]!, id: new_id })
  }

export const removePage =
  (id: string): Step =>
  (pages) =>
    placeOf(pages, id) === -1 ? undefined : pages.filter((page) => page.id !== id)

export const movePage =
  (id: string, before_id?: string): Step =>
  (pages) => {
    const page = pages[placeOf(pages, id)]
    const others = pages.filter((other) => other !== page)
    return page && insertPage(page, before_id)(others)
  }

export const changePage =
  (id: string, options: Partial<PageEntry>): Step =>
  (pages) =>
    placeOf(pages, id) === -1
      ? undefined
      : pages.map((page) => (page.id === id ? { ...page, ...options } : page))
