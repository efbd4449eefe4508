import { sanitize } from '@/core/values/sanitize.ts'

/** Formatted texts are stored as markup, style sheets and markdown as they are typed. */
export type SaveFormat = 'html' | 'raw'

/** A formatted text as it may be shown. Uploaded text files may hold plain lines in place of markup. */
export function markupOf(text: string): string {
  const is_plain = text.includes('\n') && !/<[a-z]/i.test(text)
  const lines = text.replace(/\r?\n$/, '').split(/\r?\n/)
  return sanitize(is_plain ? lines.map((line) => `<p>${line || '<br>'}</p>`).join('') : text)
}
