import { h, type FunctionalComponent } from 'vue'
import type { ContentPath, FileRecord } from '#common/records.ts'
import SafeHtml from '@/kit/layout/SafeHtml.vue'

/** Plain forms of components whose rooms aren't built yet; each goes when the real one is registered. */

interface EditorProps {
  content?: string | number
  custom_formats?: string[]
  can_edit?: boolean
  is_collaborative?: boolean
  mode?: string
  autofocus?: boolean
  onEnter?: () => boolean
}
export const CollaborativeEditor3: FunctionalComponent<EditorProps, { input: (text: string) => void }> = (
  { content, can_edit },
  { emit },
) =>
  h('textarea', {
    value: content,
    disabled: !can_edit,
    onInput: ({ target }: Event) => emit('input', (target as HTMLTextAreaElement).value),
  })
CollaborativeEditor3.emits = ['input']

interface TextViewProps extends EditorProps {
  label?: string
  path?: ContentPath
}
export const TextEditor: FunctionalComponent<TextViewProps> = ({ label, content }) =>
  h('div', [h('div', { class: 'u-label' }, label), h(SafeHtml, { html: content })])

interface CoverProps {
  cover?: unknown
  context?: string
  path?: ContentPath
  title?: string
  placeholder?: string
  preview_format?: string
  can_edit?: boolean
}
export const CoverField: FunctionalComponent<CoverProps> = ({ placeholder }) =>
  h('span', { style: { display: 'grid', placeItems: 'center', background: 'var(--c-gris)' } }, placeholder)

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
