/*
 * Gives the French texts for the text editor: earlier versions, size, formatting help, emoji and
 * copying. All are fixed strings without values to fill in.
 */
import type { text as en } from '../en/text.ts'

export const text: Record<keyof typeof en, string> = {
  recent: 'Récent',
  ancient: 'Ancien',
  current: 'Actuel',
  list_of_versions: 'Liste des versions',
  restore_this_version: 'Restaurer cette version',
  text_size: 'Taille du texte',
  history: 'Historique',
  markdown_help: 'Aide à la mise en forme du texte (markdown)',
  choose_emoji: 'Choisir un émoji',
  copied: 'Copié !',
  copy_to_clipboard: 'Copier dans le presse-papiers',
}
