/*
 * Gives the French texts for choosing a language and translating the program. The English
 * catalogue is imported as a type, so it vanishes at run time.
 */
import type { languages as en } from '../en/languages.ts'
import { ifKnown, ownLink } from '../own-sites.ts'

/**
 * The forum sentence is built once, as the module loads. Its colon and link go to ifKnown as one
 * piece, leaving the full stop outside to close the sentence either way.
 */
export const languages: Record<keyof typeof en, string> = {
  lang_updated: 'La langue a été mise à jour',
  translate: 'Traduire',
  edit_translation: 'Modifier la traduction',
  show_missing_translations: 'Afficher les traductions manquantes',
  already_translated_locally: 'Déjà traduits (uniquement sur cet appareil)',
  hide_already_translated: 'Masquer les textes déjà traduits',
  to_translate: 'À traduire',
  publish_on_forum_to_add_to_contribute_to_code: `Copiez/collez le contenu du bloc ci-dessus dans un nouveau sujet sur le forum pour l’intégrer au code source${ifKnown('forum', ` : ${ownLink('Le forum de Vintral Works')}`)}.`,
  erase_translations: 'Effacer mes traductions',
}
