/*
 * Gives the Italian texts for laying out a book or pages: chapters, areas, styles, progress and
 * the errors that keep pages from being printed. Keys without an Italian text fall back to
 * English. Names in braces are filled in at each lookup, and one error message can be placed
 * inside another.
 */
import type { edition as en } from '../en/edition.ts'

/**
 * edition_error_on_cover wraps another message as {error_detail}, which is why
 * edition_error_full_area starts in lower case: together they read "Errore sulla copertina: il
 * testo dell’area…". In laying_out_pages the percent sign belongs to the text, so the caller
 * passes a bare number out of a hundred: 40 gives "Impaginazione: 40 %", while 0.4 would show as
 * "0.4 %". Names such as {cell_id} and {what} must stay as they are spelt in English, since that
 * is where callers' values are checked.
 */
export const edition: Partial<Record<keyof typeof en, string>> = {
  on_the_cover: 'Sulla copertina',
  remove_area: 'Elimina questa zona',
  remove_area_confirm: 'Vuoi davvero eliminare questa zona?',
  story: 'Racconto',
  add_image: "Aggiungi un'immagine",
  add_medias: 'Aggiungi media',
  chapters: 'Capitoli',
  text_top_image_down: 'Testo in alto, immagine in basso',
  image_top_text_down: 'Immagine in alto, testo in basso',
  in_flow: 'Nel flusso',
  next_left_page: 'Prossima pagina di sinistra',
  next_right_page: 'Prossima pagina di destra',
  book: 'Libro',
  normal: 'Normale',
  graphic_styles: 'Stili grafici',
  back_to_default_styles: 'Torna agli stili predefiniti',
  create_custom_stylesheet: 'Crea un foglio di stile personalizzato',
  copy_paste_to_include_media_or_click_to_add_at_cursor:
    'Copia e incolla per includere questo media, oppure clicca per aggiungerlo nella posizione del cursore.',
  show_preview: "Mostra l'anteprima",
  book_has_no_pages:
    'Le pagine di questo libro non possono essere mostrate. Niente è perso: puoi leggerlo come pagina web.',
  book_stopped_page:
    'L’ultima volta questa pagina si è bloccata mentre mostrava un libro. Forse un capitolo, la copertina o gli stili sono troppo pesanti: chi scrive il libro può cambiarli.',
  no_chapter_yet: 'Questo libro non ha ancora capitoli.',
  how_to_arrange_areas:
    'Trascina un’area per spostarla, o il suo angolo per cambiarne la dimensione. Puoi anche usare le frecce, con Maiusc per la dimensione.',
  add_area_in_cell: 'Aggiungi un’area: colonna {column}, riga {row}',
  edition_error_incomplete:
    '«{what}» non entra nelle sue pagine, che perciò non si possono stampare. Accorcia ciò che è troppo lungo o troppo largo, o scegli altri stili.',
  edition_error_full_area:
    'il testo dell’area {cell_id} è più lungo della sua area, perciò la pagina non si può stampare. Accorcia il testo o ingrandisci l’area.',
  open_chapter: 'Apri il capitolo',
  edition_error_on_cover: 'Errore sulla copertina: {error_detail}',
  edition_error_unreadable_style:
    'Le pagine sono state impaginate senza questo stile, che non si può leggere: {rule}',
  laying_out_pages: 'Impaginazione: {percent} %',
  styles_cant_be_used: 'Gli stili non si possono ancora usare. Nel frattempo le pagine restano com’erano.',
}
