/*
 * Gives the Italian texts for signing up, logging in, recovering a password and losing the
 * connection to the server. The catalogue may be incomplete: a key absent here is looked up in
 * English, and shows as itself if that has no text either.
 */
import type { accounts as en } from '../en/accounts.ts'

/**
 * Partial lets a key be left out, while a misspelt one is still a type error. To leave a text
 * untranslated, omit its key rather than set it to undefined: the lookup stops at a key that is
 * present, so English would be skipped and the key shown. Some texts are left open for what
 * follows them on screen, such as if_issues_contact, whose final space keeps the next word apart.
 */
export const accounts: Partial<Record<keyof typeof en, string>> = {
  access: 'Accedi',
  general_password_modal_text: `Per accedere ai progetti creati su questa piattaforma serve una password.
    Se non hai una password, contattaci qui:`,
  submitted_password_is_wrong: 'Password errata',
  account_doesnt_exist: 'Questo account non esiste',
  create_account: 'Crea un account',
  your_account: 'Il tuo account',
  new_account: 'Nuovo account',
  logout: 'logout',
  name_or_pseudonym: 'Nome o soprannome',
  email: 'Email',
  email_instr: 'Email di contatto, visibile solo agli amministratori.',
  password: 'Password',
  signup_password: 'password di registrazione',
  signup_password_users_instructions: "Se non conosci questa password, puoi richiederla con un'email a",
  no_accounts_yet: 'Non è ancora stato creato nessun account.',
  no_accounts_to_show: 'Nessun account da mostrare',
  login_no_account_matches: 'Nessun account ha questo nome',
  show_all_accounts: 'Mostra tutti gli account',
  remove_account: 'Elimina questo account',
  remove_account_name: "Elimina l'account {name}",
  remove_account_expl:
    "Sarà eliminato solo l'account, tutti i suoi contenuti (spazi, progetti, media e pubblicazioni) saranno conservati.",
  connection_lost_in: 'La connessione al server è stata persa.',
  attempting_to_reconnect_in: 'Nuovo tentativo di connessione a :',
  try_reconnect_now: 'Riprova ora',
  reconnecting: 'Tentativo di riconnessione…',
  if_issues_contact: 'Se riscontri regolarmente questo errore, contatta ',
  recover_password: 'Recupera la password',
  ask_admin_to_recover:
    'Chiedi a un amministratore: dalla pagina del tuo account può darti una nuova password.',
  please_contact_to_recover:
    "Invia un'email al seguente indirizzo indicando il tuo nome utente per recuperare una nuova password:",
  add_to_instance_admin: 'Aggiungi agli amministratori di questa istanza',
  wrong_signup_password: 'Password errata',
  account_created: "L'account è stato creato",
  logged_in: "Accesso all'account effettuato, la pagina si sta ricaricando…",
  click_here_to_read: 'Clicca qui per leggerle',
  i_read_and_accept_terms: 'Ho letto e accetto le condizioni di utilizzo',
  not_logged_in: 'Utente senza account',
}
