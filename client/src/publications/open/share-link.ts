import { createURLFromPath } from '#common/paths.ts'
import type { PublicationRecord } from '#common/publications.ts'
import type { Pane } from '@/projects/panes/pane-list.ts'

/** The address at which everybody can read a publication, laid out for a screen. */
export function shareLink({ $path, template }: PublicationRecord, { view }: Partial<Pane> = {}) {
  const url = new URL(createURLFromPath($path), location.origin)
  if (template === 'page_by_page') url.searchParams.set('display', 'slides')
  if (template === 'story_with_sections') url.searchParams.set('display', 'section')
  if (template === 'cartography' && view) url.searchParams.set('view', String(view))
  return url.href
}
