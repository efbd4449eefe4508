import { sanitize } from '@/core/values/sanitize.ts'

/** Formatted texts are stored as markup, style sheets and markdown as they are typed. */
export type SaveFormat = 'html' | 'raw'

/** Uploaded text files may hold plain lines in place of markup. */
export function withParagraphs(text: string): string {
  const is_plain = text.includes('\n') && !/<[a-z]/i.test(text)
  const lines = text.replace(/\r?\n$/, '').split(/\r?\n/)
  return is_plain ? lines.map((line) => `<p>${line || '<br>'}</p>`).join('') : text
}

/** A formatted text as it may be shown. */
export const markupOf = (text: string): string => sanitize(withParagraphs(text))
