/*
 * Italian wording for the translation tool; one text keeps a slot for the forum address until
 * withSites fills it.
 */
import type { languages as en } from '../en/languages.ts'
import { ifKnown, ownLink } from '../own-sites.ts'

/**
 * The colon stands inside ifKnown and the full stop outside: without a forum address the text ends
 * in "codice sorgente.", with one in "codice sorgente: a.example.", the address being a link.
 */
export const languages: Partial<Record<keyof typeof en, string>> = {
  lang_updated: 'La lingua è stata aggiornata',
  translate: 'Traduci',
  edit_translation: 'Modifica la traduzione',
  show_missing_translations: 'Mostra le traduzioni mancanti',
  already_translated_locally: 'Già tradotti (solo su questo dispositivo)',
  hide_already_translated: 'Nascondi i testi già tradotti',
  to_translate: 'Da tradurre',
  publish_on_forum_to_add_to_contribute_to_code: `Copia/incolla il contenuto del blocco qui sopra in un nuovo argomento del forum per integrarlo nel codice sorgente${ifKnown('forum', `: ${ownLink('Il forum di Vintral Works')}`)}.`,
  erase_translations: 'Cancella le mie traduzioni',
}
