/*
 * Supplies the Italian wording for the general parts of the screens: lists of spaces and projects,
 * file sizes, privacy notes, and the messages for a task, a record or a server in trouble. Its
 * keys are tied to the English texts through a type alone, so importing this module loads no
 * English text. The values are finished strings: none has a placeholder, a plural form or an
 * address still to be filled in.
 */
import type { frame as en } from '../en/frame.ts'

/**
 * The type check refuses a key that the English part lacks, such as a misspelt one. A key left out
 * is accepted because of Partial, so a new English text breaks nothing here, but this type doesn't
 * report the gap either. The first text contains an HTML entity for a fixed space and has to be
 * shown as markup, or its letters would be read as they stand. The curly apostrophe in words like
 * c’è needs no escape; a straight one would end a string in single quotes.
 */
export const frame: Partial<Record<keyof typeof en, string>> = {
  a_foss_made_by:
    'Questa piattaforma usa tresk, un software libero e gratuito creato da una comunità di designer, docenti, artisti, svilluppatori, makers &nbsp;…!',
  go_home: 'Torna alla home',
  spaces: 'Gli spazi',
  spaces_instr:
    'Ogni spazio contiene un insieme di progetti legati a un gruppo, a un luogo o a un tema particolare.',
  space_is_private:
    'Questo spazio è privato e può essere consultato solo dai suoi collaboratori o referenti.',
  project_is_private:
    'Questo progetto è privato e può essere consultato solo dai suoi collaboratori o referenti.',
  my_projects: 'I miei progetti',
  my_projects_instr: 'Questo elenco mostra tutti i progetti di cui sei referente o contributore.',
  projects_pinned: 'Progetti bloccati in alto',
  all_projects: 'Tutti i progetti',
  all_projects_instr:
    'Questo elenco mostra tutti i progetti documentati in questo tresk, indipendentemente dai rispettivi spazi.',
  create_a_project: 'Crea un progetto',
  import_a_project: 'Importa un progetto',
  list_of_projects: 'Elenco dei progetti',
  creating_thumb: 'Creazione delle miniature',
  bytes: 'byte',
  kb: 'kb',
  mb: 'Mb',
  gb: 'Gb',
  page_content: 'Contenuto della pagina…',
  private_status_explanations_projects:
    'Questo progetto non sarà mostrato con gli altri, sarà accessibile solo ai suoi contributori.',
  space_was_removed: 'Questo spazio è stato eliminato',
  action_not_allowed: 'Questa azione non è autorizzata',
  confidentiality: 'Privacy',
  part_is_missing: 'Qui manca una parte del programma. Ricarica la pagina per continuare.',
  is_gone: 'Questo non c’è più.',
  task_has_failed: 'Non è stato possibile terminare il lavoro. Puoi riprovare.',
  cant_be_read_now: 'Questo non si può leggere al momento. Tornerà da solo.',
  record_is_damaged:
    'Questo è ancora qui, ma il suo file meta.txt è danneggiato. Chi si occupa di tresk può riprenderlo da una copia di sicurezza.',
  is_open_elsewhere:
    'Un programma ha questo aperto sul computer su cui gira tresk. Chiudilo lì, poi riprova.',
  disk_is_full: 'Non c’è più spazio sul server. Chi se ne occupa deve liberarne un po’.',
  waits_its_turn: 'Aspetta il suo turno',
  task_was_lost:
    'Nel frattempo il server è stato riavviato e questo lavoro è andato perso. Puoi avviarlo di nuovo.',
  took_too_long:
    'Ci voleva troppo tempo e il lavoro è stato fermato. Prova con qualcosa di più corto o più piccolo.',
  film_too_long: 'Questo film sarebbe troppo lungo. Accorcialo o scegli una dimensione più piccola.',
  film_too_large: 'Questa immagine è troppo grande per il server. Scegli una dimensione più piccola.',
  media_is_missing: 'Una foto, un suono o un film che ne fa parte non c’è più.',
  too_large_for_proxy: 'È troppo grande per arrivare fino al server. Chi si occupa del server può rimediare.',
  record_too_long:
    'È troppo lungo per essere salvato. Accorcialo, o metti i testi lunghi in un file a parte.',
}
