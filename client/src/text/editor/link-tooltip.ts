import { t } from '@/core/i18n/index.ts'

/** Opens the buttons of the link tooltip to the keyboard. */
export function equipTooltip(tooltip: HTMLElement) {
  tooltip.querySelector('input')!.dataset.link = 'https://…'
  tooltip.querySelector('.ql-remove')!.setAttribute('title', t('text_remove_link'))
  for (const button of tooltip.querySelectorAll<HTMLElement>('.ql-action, .ql-remove')) {
    button.setAttribute('role', 'button')
    button.tabIndex = 0
    button.addEventListener('keydown', ({ key }) => key === 'Enter' && button.click())
  }
}

/** Escape closes what is open in the editor, and not the dialog around it as well. */
export function keepEscape(element: HTMLElement, isOpen: () => boolean) {
  element.addEventListener(
    'keydown',
    ({ key }) => {
      if (key !== 'Escape' || !isOpen()) return
      window.addEventListener('keyup', (event) => event.stopImmediatePropagation(), {
        once: true,
        capture: true,
      })
    },
    { capture: true },
  )
}
