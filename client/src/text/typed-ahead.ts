import { t } from '@/core/i18n/index.ts'
import { in_hand } from '@/core/page/in-hand.ts'
import { isWriting } from '@/core/page/writing.ts'

/** Each with what had the focus before. */
const fields = new WeakMap<EventTarget, Element | null>()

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
  // the page may be about to go along with a project that has moved
  in_hand.value++
  const end = () => {
    field.remove()
    in_hand.value--
  }
  field.addEventListener('blur', () => setTimeout(end), { once: true })
  fields.set(field, document.activeElement)
  document.body.append(field)
  field.focus({ preventScroll: true })
}

/** No editor will come: what people type now would go nowhere. */
export function endTypingAhead() {
  const field = document.activeElement as HTMLElement
  if (!typesAhead()) return
  field.blur()
  ;(fields.get(field) as HTMLElement | null)?.focus({ preventScroll: true })
}

/** Whoever does keeps the focus, whatever opens around their text. */
export const typesAhead = () => document.activeElement !== null && fields.has(document.activeElement)

/** Whoever asked for something new may have gone on writing until it is there: they stay in that text. */
export const writesElsewhere = () => isWriting() && !typesAhead()

export const typedIn = (former: EventTarget | null) =>
  former && fields.has(former) ? (former as HTMLTextAreaElement).value : ''
