import { h, type FunctionalComponent } from 'vue'
import type { FolderRecord } from '#common/records.ts'
import type { PaneType } from '@/projects/panes/pane-list.ts'
import PaneToCome from '@/projects/panes/PaneToCome.vue'

/** Plain forms of components whose rooms aren't built yet; each goes when the real one is registered. */

interface PaneProps {
  project: FolderRecord
  can_edit?: boolean
}
/** A work area of a room that isn't built yet. */
function paneToCome<Props = PaneProps, Emits extends Record<string, (...payload: never[]) => void> = Empty>(
  type: PaneType,
) {
  const pane: FunctionalComponent<Props, Emits> = () => h(PaneToCome, { type })
  pane.inheritAttrs = false
  return pane
}
type Empty = Record<never, never>

export const MakePane = paneToCome<
  PaneProps & { opened_make_slug?: string },
  { 'update:opened_make_slug': (slug?: string) => void }
>('make')
