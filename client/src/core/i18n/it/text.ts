/*
 * Italian wording for the saved versions of a text, their age and restoring them, and for text
 * size.
 */
import type { text as en } from '../en/text.ts'

export const text: Partial<Record<keyof typeof en, string>> = {
  recent: 'Recente',
  ancient: 'Meno recente',
  current: 'Attuale',
  list_of_versions: 'Elenco delle versioni',
  restore_this_version: 'Ripristina questa versione',
  text_size: 'Dimensione del testo',
  history: 'Cronologia',
}
