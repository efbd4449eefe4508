import DOMPurify from 'dompurify'

/** For texts that may hold more than most, such as frames. */
export const rules = { FORBID_TAGS: ['style', 'form'], ADD_ATTR: ['target'] }

/**
 * Stored text as markup that can do no harm: no scripts, and no style sheets or forms, which could cover the page
 * or send what is typed elsewhere. The `style` attribute stays: texts keep their font, size and colour in it.
 */
export function sanitize(markup: unknown): string {
  return DOMPurify.sanitize(String(markup ?? ''), rules)
}
