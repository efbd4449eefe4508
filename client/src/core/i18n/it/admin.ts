/*
 * Holds the Italian texts for the settings of an instance: its name and images, fonts, passwords,
 * storage folder, terms pages and the limits on what visitors may do. It is a partial catalogue,
 * so a setting without an Italian text appears in English. Nearly all entries are fixed strings;
 * font_instr is completed as the module loads with a link whose address comes from sites, so that
 * address isn't repeated in each translation. The messages about the storage folder each name one
 * reason for refusing it and mostly end with what to do next.
 */
import type { admin as en } from '../en/admin.ts'
import { sites } from '../../sites.ts'
import { link } from '../link.ts'

/**
 * Only font_file_unreadable takes a value, the {name} of the file. The 4 files that font_instr
 * asks for are two weights, 400 and 700, each in normal and italic, matching the four labels below
 * it. The 10,000 megabytes in umo_instructions, about 10 GB, are plain text: changing the real
 * default won't change them. Texts with tags or a link, such as name_of_instance_instructions,
 * have to be shown as markup, or the tags become visible. The longer template strings contain real
 * line breaks and indentation, which HTML normally shows as single spaces.
 */
export const admin: Partial<Record<keyof typeof en, string>> = {
  suggested_cat_kw: 'Categorie e parole chiave suggerite',
  list_of_suggestions: 'Elenco di suggerimenti',
  create_suggestion_list_for: 'Crea un elenco di suggerimenti per',
  instance_admins_and_admins: 'Amministratori di questa istanza',
  name_of_instance: "Nome dell'istanza",
  name_of_instance_instructions: `Per esempio, <b>Documentazione del fablab di Torino</b>, <b>tresk della classe  terza</b>, etc.
    Comparirà nella home page e nella scheda del browser.`,
  presentation_of_instance: "Presentazione dell'istanza",
  presentation_of_instance_instructions: 'Comparirà solo nella home page.',
  general_password: 'Password generale',
  general_password_instructions: `Limita l'accesso ai progetti ai visitatori che hanno questa password. La home page rimarrà comunque accessibile e
    potrà mostrare un'email di contatto per richiedere l'accesso, se necessario. Lascia il campo vuoto perché l'accesso sia aperto a tuttə.`,
  account_group: 'Gruppo di account',
  signup_password_instructions:
    'Solo chi conosce questa password può creare un account. Lascia il campo vuoto perché chiunque possa farlo.',
  restart_to_apply:
    "Chiudi e riavvia tresk manualmente o utilizzando il pulsante sottostante perché l'impostazione abbia effetto.",
  restart: 'Riavvia',
  refresh_window_to_see_changes: 'Ricarica la pagina per vedere i cambiamenti',
  path_to_content: 'Posizione della cartella dei contenuti',
  path_to_content_instructions: `Attenzione, questa è una funzione avanzata!
    Il percorso sottostante indica la posizione della cartella contenente i contenuti di tresk. Se si modifica questo percorso, si consiglia vivamente di utilizzare una cartella vuota o una cartella contenente solo contenuti creati da tresk 10. Riavvia tresk perché questa impostazione abbia effetto.`,
  administration_and_access_control: 'Amministrazione e accesso',
  logo_and_images: 'Logo e immagini',
  fonts: 'Font',
  add_font: 'Aggiungi un font',
  font_instr: `Importa prima i 4 file necessari per inserire un nuovo font in formato woff2. Poi specifica per ogni elemento il file corrispondente. Per scaricare famiglie di font, puoi utilizzare ${link(sites.fontTool, { text: 'google-webfonts-helper' })}.`,
  font_regular: 'Normale (400)',
  font_bold: 'Grassetto (700)',
  font_normal: 'Normale',
  font_italic: 'Corsivo',
  storage: 'Storage',
  contactmail_of_instance_instructions:
    "Mostrata ai visitatori per avere maggiori informazioni, recuperare la password di un account o richiedere la password generale, se ce n'è una.",
  hero_background_color: "Colore di sfondo dell'immagine della home",
  text_background_color: 'Colore di sfondo del testo',
  favicon_image: 'Icona della scheda',
  favicon_image_instr: 'Comparirà nella scheda del browser.',
  topbar_image: 'Logo della barra in alto',
  topbar_image_instr: 'In alto a sinistra dello schermo. Cliccandoci sopra si torna alla home page.',
  hero_image: 'Immagine della home page',
  hero_image_instr: '',
  remove_category: 'Elimina questo elenco',
  add_category: 'Aggiungi una categoria',
  end: 'Fine',
  instance_admin_instructions:
    'Possono accedere a tutti i contenuti (spazi, progetti, account, argomenti di discussione), modificarli ed eliminarli. Hanno anche accesso a queste impostazioni e possono modificarle.',
  instance_contrib_instructions: 'Possono solo creare spazi e gestirli.',
  require_signup_to_contribute: 'Richiedi un account per contribuire',
  require_mail_to_signup: "Richiedi un'email per creare un account",
  enable_events: 'Attiva la funzione "eventi"',
  create_this_page: 'Crea questa pagina',
  open_terms_page: 'Apri le condizioni di utilizzo',
  terms_confidentiality_in_footer: 'Mostra un link in fondo alla home page',
  users_must_accept_terms_to_signup: 'Gli utenti devono accettare le condizioni di utilizzo per registrarsi',
  open_confidentiality_page: 'Apri la pagina sulla privacy',
  terms_confidentiality_infos: `I campi seguenti permettono di creare delle pagine che precisano le condizioni
    di utilizzo e le regole di privacy della tua istanza.
    Un link a queste pagine può essere inserito in fondo alla home page
    e in fondo al modulo di registrazione.
    In Francia e in tutti i paesi dell'Unione europea, queste pagine devono essere
    compilate per informare gli utenti di queste regole.`,
  cookies_info: `Su questa versione di tresk, non viene effettuato nessun tracciamento delle visite,
    gli unici cookie sono utilizzati per registrare informazioni tecniche anonime
    (come la lingua, l'uso della fotocamera, ecc.).`,
  enable_indexing: 'Permetti ai motori di ricerca di mostrare questa istanza',
  remove_permanently: 'Elimina i contenuti in modo permanente',
  remove_permanently_true:
    'I contenuti saranno eliminati in modo permanente e non potranno essere recuperati.',
  remove_permanently_false: 'I contenuti saranno spostati in una sottocartella (come un cestino).',
  upload_max_file_size_in_mo: 'Dimensione massima dei file importati o catturati',
  umo_instructions: 'In megabyte (per impostazione predefinita, 10.000, cioè circa 10 GB).',
  start_by_uploading_images: 'Inizia importando delle immagini, poi scegli dove appare ciascuna.',
  instance_needs_admin: 'Qualcuno deve amministrare questa istanza: nomina prima un’altra persona.',
  storage_folder_is_missing: 'Questa cartella non esiste.',
  storage_folder_is_in_use:
    'Il programma o i contenuti attuali si trovano in questa cartella, o viceversa. Scegline un’altra.',
  storage_folder_is_not_empty:
    'Questa cartella contiene altri file, che tutta la rete potrebbe leggere. Scegline una vuota.',
  storage_folder_is_not_writable: 'Non si può salvare nulla in questa cartella. Scegline un’altra.',
  content_stays_in_old_folder: 'Ciò che esiste resta nella vecchia cartella: nulla viene spostato.',
  font_name_is_reserved: 'Il programma usa già questo nome. Scegline un altro.',
  font_file_unreadable: '{name} non è un font in formato woff2.',
  list_couldnt_load: 'Non è stato possibile caricare l’elenco.',
  download_failed: 'Non è stato possibile scaricare il file.',
}
