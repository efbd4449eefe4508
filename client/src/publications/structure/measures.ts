import type { PageEntry, PublicationRecord } from '#common/publications.ts'

/** A left and a right page; a side without one is false. */
export type Spread = [PageEntry | false, PageEntry | false]

/** The first page stands alone on the right, as in a book. */
export function makeSpread({ pages }: { pages: PageEntry[] }): Spread[] {
  const count = Math.floor(pages.length / 2 + 1)
  return Array.from({ length: count }, (_, spread) => [
    pages[2 * spread - 1] ?? false,
    pages[2 * spread] ?? false,
  ])
}

export interface Pagination {
  /** Distances from the page's edges, in its own units. */
  right: number
  bottom: number
  /** Counted from 0. */
  pagination_start_on_page: number
}

export function setPaginationFromPublication(publication: PublicationRecord): Pagination | false {
  const { enable_pagination, pagn_right, pagn_bottom, pagn_starts_on_page } = publication
  if (enable_pagination !== true) return false
  return {
    right: pagn_right || 10,
    bottom: pagn_bottom || 10,
    pagination_start_on_page: (pagn_starts_on_page ?? 1) - 1 || 0,
  }
}

/** The scale at which the longer side of a page is as long as desired, in pixels. */
export function calculateZoomToFit({
  width,
  height,
  desired_largest_dimension,
  magnification,
}: {
  width: number
  height: number
  desired_largest_dimension: number
  magnification: number
}): number {
  return desired_largest_dimension / (Math.max(width, height) * magnification)
}

export const DEFAULT_STORY_WIDTH = 800

export function makeStoryStyles({ publication }: { publication: PublicationRecord }): {
  width?: string
  maxWidth: string
} {
  const width = `${publication.story_width || DEFAULT_STORY_WIDTH}px`
  return publication.story_is_not_responsive === true ? { width, maxWidth: 'none' } : { maxWidth: width }
}
