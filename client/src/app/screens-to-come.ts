import { h, type FunctionalComponent } from 'vue'
import type { ContentPath, FileRecord } from '#common/records.ts'
import { t, type MessageKey } from '@/core/i18n/index.ts'
import BaseModal2 from '@/kit/dialogs/BaseModal2.vue'

/**
 * Screens that the frame shows and whose rooms aren't built yet. Whoever builds one imports it where this file's
 * line is imported now, and takes the line out; the file goes with the last of them.
 */
type None = Record<never, never>

/** Left out until it is there. */
function toCome<Props = None, Emits extends Record<string, (...payload: never[]) => void> = None>() {
  const screen: FunctionalComponent<Props, Emits> = () => null
  screen.inheritAttrs = false
  return screen
}

/** A dialog that says what will be there. */
function dialogToCome<Props = None>(title: MessageKey) {
  const dialog: FunctionalComponent<Props, { close: () => void }> = (_props, { emit }) =>
    h(BaseModal2, { title: t(title), size: 'small', onClose: () => emit('close') })
  dialog.emits = ['close']
  return dialog
}

export const AdminSettings = dialogToCome<{ starting_tab?: string }>('admin_settings')
export const ImportFolder = dialogToCome<{ modal_name: string; path: ContentPath }>('import_a_project')
export const QRCodeScanner = dialogToCome('scan_qr_code')

export const ChatsList = toCome()

export const CaptionCreditsPage = toCome<{ media: FileRecord; can_edit: boolean }>()
