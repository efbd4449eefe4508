import { h, type FunctionalComponent } from 'vue'
import type { ContentPath, FileRecord, FolderRecord } from '#common/records.ts'
import type { PaneType } from '@/projects/panes/pane-list.ts'
import PaneToCome from '@/projects/panes/PaneToCome.vue'

/** Plain forms of components whose rooms aren't built yet; each goes when the real one is registered. */

interface PickerProps {
  title?: string
  path?: ContentPath
  publication_path?: ContentPath
  select_mode?: 'single' | 'multiple'
}
const picker: FunctionalComponent<
  PickerProps,
  { pickMedias: (medias: FileRecord[]) => void; close: () => void }
> = ({ title }, { emit }) =>
  h('button', { type: 'button', class: 'u-button', onClick: () => emit('close') }, title)
picker.emits = ['pickMedias', 'close']
export const MediaPicker = picker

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
