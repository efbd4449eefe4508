import DOMPurify from 'dompurify'
import { closeLooks } from './strings.ts'

/**
 * For texts that may hold more than most, such as frames. By these attributes, a text could cover the whole page once
 * somebody taps on it, or press a button of ours.
 */
export const rules = {
  FORBID_TAGS: ['style', 'form'],
  FORBID_ATTR: ['popover', 'popovertarget', 'command', 'for'],
  ADD_ATTR: ['target'],
}

/** What opens in another tab must not lead this one away, for instance to a page that looks like our login. */
export function openApart(node: Element) {
  if (!node.hasAttribute('target')) return
  node.setAttribute('target', '_blank')
  node.setAttribute('rel', 'noopener')
}
DOMPurify.addHook('afterSanitizeAttributes', openApart)

/** Twenty of them, which no editor writes, stop the page of everybody who sees the text. */
const heavy_looks = ['filter', 'backdrop-filter', 'box-shadow', 'text-shadow']
DOMPurify.addHook('afterSanitizeAttributes', (node) => {
  for (const look of heavy_looks) (node as HTMLElement).style?.removeProperty(look)
  node.removeAttribute('filter')
})

/**
 * Stored text as markup that can do no harm: no scripts, and no style sheets or forms, which could cover the page
 * or send what is typed elsewhere. The `style` attribute stays: texts keep their font, size and colour in it.
 */
export function sanitize(markup: unknown): string {
  return DOMPurify.sanitize(closeLooks(String(markup ?? '')), rules)
}
