/*
 * Words the discussions in French: topics, their messages, who may do what, and what happens when
 * a message cannot be sent. Texts with a bar hold a singular and a plural, from which compose
 * chooses by count before it fills the names in braces.
 */
import type { chats as en } from '../en/chats.ts'

/**
 * For new_messages, 1 gives “1 nouveau message” and 5 gives “5 nouveaux messages”. topics_pinned
 * has no {count}, so the number chooses the form without being shown, but it must still be passed:
 * without count, compose does not split the text and the bar stays visible. message_too_long takes
 * its limit from the caller, so a max_length of 500 reads “500 caractères” and the limit is not
 * written down twice.
 */
export const chats: Record<keyof typeof en, string> = {
  list_of_topics: 'Liste des sujets',
  create_a_topic: 'Créer un sujet',
  not_allowed_to_post_messages: 'Vous n’êtes pas autorisé à publier des messages dans ce sujet.',
  participants: 'Participants',
  chat_admin_instructions:
    'Les référents du sujet sont responsables de la discussion (changer son nom, supprimer un message, ajouter ou retirer un participant, la supprimer avec tous ses contenus).',
  chat_contrib_instructions:
    'Les participants peuvent publier un message, et modifier ou supprimer leurs propres messages.',
  anonymous_user: 'Anonyme',
  no_messages_in_chat: 'Aucun message dans ce sujet pour le moment',
  remove_this_message: 'Supprimer ce message',
  load_older_messages: 'Afficher les messages plus anciens',
  message_count: '{count} message | {count} messages',
  last_message_date: 'Dernier message le',
  message_has_been_removed: 'Ce message a été supprimé.',
  unread: 'Non lus',
  remove_chat: 'Supprimer la discussion {name}',
  chat_was_removed: 'La discussion a été supprimée',
  edit_this_message: 'Modifier ce message',
  new_messages: '{count} nouveau message | {count} nouveaux messages',
  topics_pinned: 'Sujet épinglé | Sujets épinglés',
  message_too_long: 'Le message est trop long, il ne doit pas dépasser {max_length} caractères.',
  linked_project: 'Projet lié',
  no_linked_project: 'Aucun projet lié',
  path: 'Emplacement',
  message_not_sent: 'Votre message n’a pas pu être envoyé. Il est resté dans le champ.',
  send: 'Envoyer',
  no_topics: 'Personne n’a encore lancé de sujet.',
  public_status_explanations_topics: 'Tout le monde verra ce sujet.',
  private_status_explanations_topics: 'Seuls ses participants verront ce sujet.',
}
