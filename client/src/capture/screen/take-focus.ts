import { isWriting } from '@/core/page/writing.ts'

/** Gives a button the focus, unless somebody is writing at this moment. */
export function takeFocus(button?: Element | null) {
  if (!isWriting()) (button as HTMLElement | undefined)?.focus({ preventScroll: true })
}
