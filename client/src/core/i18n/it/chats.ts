/*
 * Gives the Italian texts for discussions; keys left out appear in English.
 */
import type { chats as en } from '../en/chats.ts'

/**
 * message_not_sent promises that the message is still in its field, so the sending code must not
 * clear it on failure.
 */
export const chats: Partial<Record<keyof typeof en, string>> = {
  message_not_sent: 'Non è stato possibile inviare il messaggio. È ancora nel campo.',
  send: 'Invia',
  no_topics: 'Nessuno ha ancora aperto un argomento.',
  public_status_explanations_topics: 'Tutti vedranno questo argomento.',
  private_status_explanations_topics: 'Solo i suoi partecipanti vedranno questo argomento.',
}
