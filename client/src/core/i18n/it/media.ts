/*
 * Gives the Italian wording for work with media: importing files, web addresses and whole
 * projects, cropping, trimming and converting, and sharing by link, QR code or network. Some
 * entries are patterns with a name in braces, to be replaced by a value when the text is shown,
 * and some hold two plural forms parted by a bar. The address in domain_instr takes another way:
 * shown() puts it into the string while the module loads, so it comes from sites.ts and needs no
 * later pass through withSites.
 */
import type { media as en } from '../en/media.ts'
import { sites } from '../../sites.ts'
import { shown } from '../link.ts'

/**
 * The names in braces, maxSize and count, must stay untranslated, or their values never reach the
 * text. A fixed MB follows maxSize, so the number has to be in that unit. The bar parts plural
 * forms: exports splits into two, and a bar used as mere punctuation would add another. In
 * hide_already_present_medias only the second form has count, the shape that faults() in
 * texts.test.ts expects of a translation. Line breaks inside the backtick strings belong to the
 * text and shrink to a space when shown as HTML. For a.example with scheme and final slash,
 * domain_instr reads "un dominio come a.example."
 */
export const media: Partial<Record<keyof typeof en, string>> = {
  input_url: 'URL del sito da incorporare',
  file_size_limit_exceeded: 'File troppo grande. Dimensione massima: {maxSize} MB.',
  hide_already_present_medias:
    'Nascondi i media già inclusi nella pubblicazione | Nascondi i {count} media già inclusi nella pubblicazione',
  import_a_project_instr: `È possibile aggiungere in questo spazio un progetto completo (con tutti i suoi media, produzioni e pubblicazioni) 
    creato in un altro tresk versione 10. Per questo clicca su <i>scarica</i> sul progetto nell'altro tresk per recuperarlo in formato ZIP
    quindi importarlo utilizzando il pulsante sottostante. Verrà aggiunto automaticamente e il tuo account attuale ne sarà il referente.`,
  click_to_zoom: 'Clicca per ingrandire',
  convert_instructions: 'Converti in un formato standard',
  optimize_resize_instructions:
    "Converti in un formato standard, taglia l'inizio o la fine, rimuovi la traccia audio o modifica la qualità per ridurre il peso del file.",
  upload_an_image: "Importa un'immagine",
  page_failed_to_load: 'Non è stato possibile caricare questa pagina.',
  click_link_to_open_in_tab: 'Clicca sul link qui sotto per aprirlo in una nuova scheda.',
  audio_quality: "Qualità dell'audio",
  source_project: 'Progetto di origine',
  media_pickers_instr: 'Seleziona i media da importare.',
  replace_remove_image: 'Sostituisci o elimina questa immagine',
  next: 'Successivo',
  previous: 'Precedente',
  or_paste_an_image: "O incolla un'immagine",
  drop_here: 'Rilascia qui',
  or_drag_drop_file_here: 'O trascina un file qui',
  input_url_instr: "Inserisci qui l'URL di una risorsa (pagina web, video PeerTube o YouTube, ecc.)",
  reset_crop: 'reimposta il ritaglio',
  set_start: "Imposta l'inizio",
  play_extract: "Riproduci l'estratto",
  stop_extract: "Ferma l'estratto",
  set_end: 'Imposta la fine',
  rotate_90_deg: 'Ruota di 90°',
  rotate_x_deg: 'Ruota verso destra di …°',
  blur_radius: 'Intensità della sfocatura',
  saturation: 'Saturazione',
  add_link: 'Aggiungi un link',
  download_this_qr_code: 'Scarica questo codice QR',
  domain: 'Con un dominio',
  domain_instr: `Con qualsiasi dispositivo connesso alla stessa rete, tramite un dominio come ${shown(sites.product)}.`,
  no_domain_set: 'Nessun dominio disponibile.',
  local_network: 'Tramite la rete locale',
  local_network_instr:
    'Con qualsiasi dispositivo (computer, smartphone o tablet) connesso alla stessa rete wifi o cablata, con o senza internet.',
  no_local_network_set: 'Nessuna rete locale trovata.',
  local_machine: 'Sullo stesso computer',
  local_machine_instr: 'Su questo computer, con un browser già installato.',
  no_image_in_clipboard: "Non c'è nessuna immagine negli appunti",
  import_from_clipboard: 'Importazione dagli appunti',
  import_in_progress: 'Importazione in corso…',
  import_finished:
    'Importazione terminata, clicca sul pulsante per aprire il progetto. Verranno create le anteprime dei media, può volerci qualche minuto.',
  zip_not_valid_project: 'Questo file ZIP non è un progetto tresk valido',
  zip_is_space_not_project: 'Questo file ZIP sembra essere uno spazio e non un progetto',
  convert_shorten_instructions: `Converti in un formato standard, taglia l'inizio o la fine, rimuovi la traccia audio
    o cambia la qualità per alleggerire il file.`,
  extract_range: 'Estrai una parte',
  aspect_ratio: 'Proporzioni',
  square: 'Quadrato',
  original: 'Originale',
  A_portrait: 'Formato "A" verticale',
  A_landscape: 'Formato "A" orizzontale',
  constrain_crop_resize: 'Vincola il ritaglio/ridimensionamento',
  custom_aspect_ratio: 'Inserisci un valore, ad esempio 1,66',
  resize: 'Ridimensiona',
  direct_link_to_file:
    'Questo link porta direttamente al file del media, può essere usato in altre applicazioni o siti web.',
  share_link_to_file:
    'Questo link corrisponde a una pagina che contiene il media, la sua didascalia e i suoi crediti (se i campi sono compilati).',
  scan_qr_code: 'Scansiona un codice QR',
  opening_link_in: 'Apertura del link tra',
  keep_ratio: 'Mantieni il rapporto larghezza/altezza',
  video_resolution_even: 'Larghezza × altezza. Ogni valore deve essere un multiplo di 2.',
  enable_image: "Attiva l'immagine",
  enable_sound: "Attiva l'audio",
  millimetres: 'millimetri',
  parent_space_is_private:
    "Lo spazio superiore è privato, quindi gli altri progetti presenti in quest'area non possono essere consultati.",
  exports: 'Esportazione | Esportazioni',
  range_ends_before_start: 'La fine deve venire dopo l’inizio.',
  address_refused: 'Il server non può leggere questo indirizzo.',
  address_leads_to_page:
    'Questo indirizzo porta a una pagina, non a un file. Apri l’immagine o il file da solo e copiane l’indirizzo.',
  made_not_kept: 'Questo non è ancora salvato nel progetto. Vuoi buttarlo via?',
  dont_throw_away: 'Non buttarlo via',
  throw_away: 'Butta via',
}
