/*
 * Takes content paths apart into slugs and builds them from slugs. A path of a space or project,
 * or of an account, comes back the same after both steps; events and pages are only built.
 */
import type { ContentPath } from '#common/records.ts'

export interface Slugs {
  space_slug?: string
  project_slug?: string
  author_slug?: string
  event_slug?: string
  page_slug?: string
}

export function getFilenameWithoutExt(filename: string) {
  // Cuts at the last dot, so 'book.pdf.txt' gives 'book.pdf'.
  return filename.slice(0, Math.max(filename.lastIndexOf('.'), 0))
}

/** The slugs of the space and project, or of the account, that a path leads through. */
export function decomposePath(path: ContentPath): Slugs {
  // The third part is skipped unchecked: 'spaces/a/projects/b' gives a and b.
  const [type, first, , second] = path.split('/')
  const slugs: Slugs = {}
  if (type === 'spaces' && first) slugs.space_slug = first
  if (type === 'spaces' && second) slugs.project_slug = second
  if (type === 'authors' && first) slugs.author_slug = first
  return slugs
}

/**
 * The first match wins, so a project has to come before its space, whose slug it needs as well. A
 * project slug alone gives false.
 */
export function createPath({ space_slug, project_slug, author_slug, event_slug, page_slug }: Slugs = {}):
  ContentPath | false {
  if (author_slug) return `authors/${author_slug}`
  if (event_slug) return `events/${event_slug}`
  if (space_slug && project_slug) return `spaces/${space_slug}/projects/${project_slug}`
  if (space_slug) return `spaces/${space_slug}`
  if (page_slug) return `pages/${page_slug}`
  return false
}
