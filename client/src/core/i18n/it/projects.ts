/*
 * Gives the Italian wording for projects, spaces and events: finding and creating them,
 * downloading, remixing and removing, their licences, and the introductions to the panes of a
 * project. The entries fall into three kinds that need different care: plain sentences, patterns
 * with name in braces, and texts with HTML in them. The one link is completed while the module
 * loads, from an address in sites.ts, so nothing in these texts waits for withSites. English takes
 * part as a type only, to fix which keys may be used.
 */
import type { projects as en } from '../en/projects.ts'
import { sites } from '../../sites.ts'
import { link } from '../link.ts'

/**
 * The name in braces must stay as it is, since the value is matched by that word. In
 * admins_edit_text_here the word inside the i tags has to equal this language's text for the key
 * login: texts.test.ts looks for exactly that label, so both change together. Keys like
 * 'instructions.pane.capture' are quoted because of their dots; each is one flat key, not a path
 * into nested objects. In copyleft_explanations, link() gets a title but no text, so the visible
 * words are the address without scheme and final slash: a.example for a site at that host. Both
 * texts have to be shown as markup.
 */
export const projects: Partial<Record<keyof typeof en, string>> = {
  welcome_to_tresk: 'Benvenuto su tresk !',
  description: 'Descrizione',
  alphabetical: 'Ordine alfabetico',
  subtitle: 'Sottotitolo',
  search_in_title_desc_kw:
    'Cerca nei titoli, nelle descrizioni, nelle parole chiave, nelle macchine e nei materiali.',
  search_by_name: 'Cerca per nome',
  create_a_space: 'Crea uno spazio',
  spaces_pinned: 'Spazi bloccati in alto',
  create_an_event: 'Crea un evento',
  not_specified_f: 'Non specificata',
  reset_all: 'Reimposta tutto',
  filter: 'Filtra',
  view_list: 'Elenco',
  view_tiny: 'Schede piccole',
  view_medium: 'Schede grandi',
  choose_a_pane: 'Scegli un pannello per iniziare!',
  download_project: 'Scarica il progetto {name}',
  download_project_instr:
    'È possibile importarlo in qualsiasi altro tresk (offline o online, purché sia la versione 11 o 12).',
  download_space: 'Scarica lo spazio {name} e tutti i progetti che contiene',
  remove_project: 'Elimina il progetto {name}',
  remove_space: 'Elimina questo spazio e tutti i suoi contenuti',
  machines_and_materials: 'Macchine e materiali',
  panes: 'Pannelli',
  panes_hidden_in_project_instr:
    'I pannelli mostrati sono selezionati. Deseleziona un pannello per nasconderlo dalla barra del progetto. Questa impostazione vale per tutti i contributori.',
  collect: 'Colleziona',
  publish: 'Pubblica',
  projects_you_edited_last: 'Gli ultimi progetti che hai modificato',
  other_events: 'Altri eventi',
  start_date: 'Data di inizio',
  end_date: 'Data di fine',
  created_during: 'Creato durante',
  project_can_be_remixed: 'Questo progetto può essere remixato',
  remix_this_project: 'Remixa questo progetto',
  authors_and_license: 'Autori e licenza',
  authors: 'Autori',
  license: 'Licenza',
  licence_instructions: 'Dice agli altri che cosa possono fare con i contenuti di questo progetto.',
  files: 'File',
  project_title_instructions: 'Scegli un titolo breve che dica di cosa parla il progetto.',
  admins_edit_text_here: `Per modificare il nome di questa istanza, questo testo e le impostazioni, accedi con un account amministratore cliccando su <i>login</i> in alto a destra della pagina.
    <br><br>L'account amministratore predefinito è <b>admin</b>.`,
  admins_edit_text_below:
    "Per modificare questo testo, clicca sull'icona ingranaggio in alto a destra della pagina.",
  creativecommons_by_sa: 'Creative Commons BY SA',
  creativecommons_by_sa_explanations: 'Attribuzione – Condividi allo stesso modo',
  all_rights_reserved: 'Tutti i diritti riservati',
  custom_license: 'Altra licenza',
  fill_out_your_license: 'Scrivi le condizioni della tua licenza',
  copyleft: 'Arte Libera / Copyleft',
  copyleft_explanations: `Vedi ${link(sites.freeArtLicense, { title: 'Sito di Art Libre' })} per una spiegazione di questa licenza`,
  remix_of: 'Remix di',
  title_of_remix: 'Titolo del remix',
  remix: 'Remixa',
  destination_space: 'Spazio di destinazione',
  destination_space_remix: 'Spazio del remix',
  display_as_public: 'Vista pubblica',
  space_admin_instructions:
    "I referenti di uno spazio possono modificarlo o eliminarlo, insieme a tutti i suoi contenuti (compresi quelli privati). Possono anche modificare l'elenco dei referenti e dei contributori.",
  space_contrib_instructions:
    'I contributori di uno spazio possono solo crearvi dei progetti. Non possono modificare o eliminare questo spazio né i progetti di cui non sono referenti.',
  event_does_not_exit: 'Questo evento non esiste',
  not_allowed_to_remix_folder:
    'Questo progetto non consente il remix. Contatta i suoi referenti se necessario.',
  dm_instr:
    'In questo spazio o in un altro in cui puoi creare progetti. Tutte le proprietà e i contenuti (media, produzioni, pubblicazioni) saranno copiati.',
  space_title: 'Titolo dello spazio',
  all_content: 'Tutti i contenuti',
  'instructions.pane.capture':
    'Scatta foto, filma, registra suoni, anima o disegna. Tutto quello che salvi si aggiunge ai media del progetto.',
  'instructions.pane.collect':
    'Trovi qui tutti i media del progetto. Importa dei file, poi ordinali e descrivili.',
  'instructions.pane.make':
    "Trasforma i tuoi media: un montaggio, un'animazione, un'immagine parlante o un effetto.",
  'instructions.pane.publish':
    'Racconta il tuo progetto: riunisci media e testi in un racconto, un libro, delle pagine o una mappa.',
  'instructions.pane.notes_todo': 'Scrivi quello che resta da fare e spuntalo insieme agli altri.',
  'instructions.pane.chats': 'Parla del progetto con gli altri.',
  couldnt_copy_project: 'Non è stato possibile copiare il progetto. Nulla è cambiato: riprova.',
}
