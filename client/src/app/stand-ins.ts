import { h, type FunctionalComponent } from 'vue'
import type { ContentPath, FileRecord } from '#common/records.ts'
import BaseModal2 from '@/kit/dialogs/BaseModal2.vue'

/** Plain forms of components whose rooms aren't built yet; each goes when the real one is registered. */
export { default as FoldersListWithFilter } from './PlainList.vue'

interface CoverProps {
  cover?: unknown
  context?: string
  path?: ContentPath
  title?: string
  placeholder?: string
  preview_format?: string
  ratio?: string
  available_options?: string[]
  can_edit?: boolean
}
export const CoverField: FunctionalComponent<CoverProps> = ({ placeholder }) =>
  h('span', { style: { display: 'grid', placeItems: 'center', background: 'var(--c-gris)' } }, placeholder)

interface ImageSelectProps {
  label?: string
  path?: ContentPath
  ratio?: string
  preview_format?: string
  available_options?: string[]
}
export const ImageSelect: FunctionalComponent<
  ImageSelectProps,
  { newPreview: (image: Blob | '') => void; close: () => void }
> = ({ label }, { emit }) => {
  const onChange = ({ target }: Event) => {
    emit('newPreview', (target as HTMLInputElement).files?.[0] ?? '')
    emit('close')
  }
  const input = () => h('input', { type: 'file', accept: 'image/*', 'aria-label': label, onChange })
  return h(BaseModal2, { title: label, size: 'small', onClose: () => emit('close') }, input)
}
ImageSelect.emits = ['newPreview', 'close']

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
