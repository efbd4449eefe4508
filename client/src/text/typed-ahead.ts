import { t } from '@/core/i18n/index.ts'

const fields = new WeakSet<EventTarget>()

/**
 * Takes what people type from the press that opens an editor until it is there. The editor finds it in what had the
 * focus before. On phones this also calls the keyboard, which only a press may do.
 */
export function typeAhead() {
  if (typesAhead()) return
  const field = document.createElement('textarea')
  field.setAttribute('aria-label', t('write'))
  field.style.cssText =
    'position: fixed; top: 50%; left: 0; width: 1px; font-size: 1rem; opacity: 0; pointer-events: none'
  field.addEventListener('blur', () => setTimeout(() => field.remove()))
  fields.add(field)
  document.body.append(field)
  field.focus({ preventScroll: true })
}

/** Whoever does keeps the focus, whatever opens around their text. */
export const typesAhead = () => document.activeElement !== null && fields.has(document.activeElement)

export const typedIn = (former: EventTarget | null) =>
  former && fields.has(former) ? (former as HTMLTextAreaElement).value : ''
