/** Gives a button the focus, unless somebody is writing at this moment. */
export function takeFocus(button?: Element | null) {
  const is_writing = document.activeElement?.closest('input:not([type=radio]), textarea, [contenteditable]')
  if (!is_writing) (button as HTMLElement | undefined)?.focus({ preventScroll: true })
}
