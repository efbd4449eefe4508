/*
 * Gives the Italian wording for publications: creating and arranging them, setting their width,
 * placing them on a map, exporting, copying and moving them, and importing free resources. One
 * text, webpage_export_instructions, is only half finished when the module has loaded. linkedTo()
 * leaves a marked part in it that holds two versions, a link and bare words, and withSites later
 * picks one by whether the forum has an address. Until then the marks are still in the string, so
 * it must pass through withSites before it is shown.
 */
import type { publications as en } from '../en/publications.ts'
import { linkedTo } from '../own-sites.ts'

/**
 * The names in braces, name and publication_title, are matched by the caller's values and must not
 * be translated. In webpage_export_instructions the words given to linkedTo serve both cases: with
 * a forum address they become a link, without one they stand as plain text, so the sentence has to
 * read well either way. The words "sul nostro forum" lie outside the marked part and stay in both.
 * That text also has br and i tags and needs to be shown as markup. The two status explanations,
 * public and private, form a pair: a change in who can see a publication touches both.
 */
export const publications: Partial<Record<keyof typeof en, string>> = {
  table: 'Tabella',
  nothing_in_story: 'Qui non c’è ancora nulla. Aggiungi una foto, un filmato o un testo.',
  add_files: 'Aggiungi file',
  publications_pinned: 'Pubblicazioni bloccate in alto',
  create_a_publication: 'Crea una pubblicazione',
  story_width: 'Larghezza del racconto',
  change_section: 'Sposta in un altro capitolo',
  remove_section: 'Elimina questo capitolo',
  no_publications: 'Nessuna pubblicazione da mostrare',
  show_title: 'Mostra il titolo',
  no_coordinates: 'Nessuna coordinata',
  place_on_map: 'Posiziona sulla mappa',
  change_location: 'Cambia la posizione',
  edit_caption_changes_for_all_medias:
    'La didascalia e i crediti del media originale saranno modificati automaticamente per tutte le pubblicazioni.',
  source_files: 'File di origine',
  publications: 'Pubblicazioni',
  back_to_publications: 'Torna alle pubblicazioni',
  make_publication_public: 'Rendi pubblica questa pubblicazione',
  story_with_sections: 'Racconto',
  page_by_page: 'Pagina per pagina',
  cartography: 'Cartografia',
  edition: 'Edizione multisupporto',
  direct_link: 'Link diretto',
  export_publi: 'Esporta la pubblicazione {name}',
  export_in_progress: 'Esportazione in corso…',
  responsive: 'Fluido',
  responsive_instr:
    'Occuperà tutta la larghezza della finestra senza mai superarla, rispettando il valore qui sopra come larghezza massima.',
  not_responsive_instr:
    'La larghezza del racconto sarà sempre la stessa, qualunque sia la dimensione dello schermo. Se il racconto è più largo della finestra apparirà una barra di scorrimento orizzontale.',
  public_status_explanations_publis:
    'La pubblicazione sarà visibile a tutte le persone che accedono al progetto.',
  private_status_explanations_publis: 'La pubblicazione sarà visibile solo ai contributori del progetto.',
  section_was_removed: 'Questo capitolo è stato eliminato',
  publication_was_removed: 'Questa pubblicazione è stata eliminata',
  publication_was_moved: 'Questa pubblicazione si trova ora in un altro progetto',
  dmp_instr:
    'In questo progetto o in un altro in cui puoi creare pubblicazioni. Tutte le impostazioni e i testi saranno duplicati e i media (foto, video, ecc.) saranno importati nel pannello Colleziona.',
  page_to_export: 'Pagina da esportare',
  write: 'Scrivi',
  dont_zoom: 'Non ingrandire',
  very_far: 'Molto lontano',
  very_close: 'Molto vicino',
  created_by_publication: 'Creato dalla pubblicazione {publication_title}',
  webpage_export_instructions: `Il file ZIP sottostante contiene tutti i contenuti necessari per visualizzare questa pubblicazione al di fuori di tresk.
    <br>Per leggerla su qualsiasi computer, decomprimi l'archivio e apri il file <i>index.html</i> al suo interno: la pubblicazione si apre in qualsiasi browser.
    <br><br>Puoi anche metterla online: ti consigliamo la guida
    ${linkedTo('forum', 'Metti online media e pubblicazioni')} sul nostro forum.
    Scegli uno spazio web in cui nessuno accede a un account: una pagina web o un programma aggiunto alla pubblicazione potrebbe agire lì come se fosse il sito.`,
  remove_publication: 'Elimina la pubblicazione {name}',
  free_resources: 'Risorse libere',
  free_resources_description: 'Accedi a media liberi da collezioni online',
  import_from_project: 'Importa dal progetto',
  import_from_project_description: 'Scegli tra i media di questo progetto o di un altro',
  loading_resources: 'Caricamento delle risorse…',
  downloading: 'Download in corso…',
  failed_to_load_resources: 'Non è stato possibile caricare le risorse',
  resource_imported_successfully: 'La risorsa è stata importata',
  failed_to_import_resource: 'Non è stato possibile importare la risorsa',
  publication_copy_success: 'La pubblicazione è stata copiata',
  publication_stays: 'La pubblicazione resta dov’è, perché non è stato possibile copiare questi media:',
  all_publications: 'Tutte le pubblicazioni',
  no_pinned_publications: 'Nessuna pubblicazione bloccata in alto',
  image_of_story:
    'L’immagine mostra l’inizio della storia, quanto sta in una pagina. Un PDF la contiene tutta.',
}
