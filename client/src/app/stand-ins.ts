import { h, type FunctionalComponent } from 'vue'
import type { ContentPath, FileRecord } from '#common/records.ts'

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
export const PickMediaFromProjects = picker
