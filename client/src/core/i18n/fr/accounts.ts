/*
 * Words accounts in French: signing up, logging in and out, lost passwords and a lost connection
 * to the server. The strings are plain data that loadTexts delivers with the rest of the French
 * catalogue. Those with names in braces become whole through compose, which replaces a name if the
 * values hold it and otherwise leaves it visible, braces included. The type covers the keys but
 * not these names, so a misspelt {account_name} compiles and shows up only on the screen.
 */
import type { accounts as en } from '../en/accounts.ts'

/**
 * The two recovery texts put {account_name} between bold tags, so they are meant to be shown as
 * markup. compose inserts values as they are unless it gets an escape function; with escapeMarkup,
 * an account called a<b arrives as a&#60;b and cannot break the tags. accounts_displayed has a
 * count but no bar, so formFor returns it whole: count 12 and total 40 give “Comptes affichés : 12
 * / 40”. Some texts end open, such as if_issues_contact with its last space, which keeps apart
 * whatever is placed behind it; trimming it would join the two.
 */
export const accounts: Record<keyof typeof en, string> = {
  access: 'Accéder',
  general_password_modal_text: `Un mot de passe est nécessaire pour accéder aux projets créés sur cette plateforme.
    Si vous n’avez pas de mot de passe, contactez-nous ici :`,
  submitted_password_is_wrong: 'Le mot de passe est incorrect',
  account_doesnt_exist: 'Ce compte n’existe pas',
  create_account: 'Créer un compte',
  your_account: 'Votre compte',
  new_account: 'Nouveau compte',
  logout: 'se déconnecter',
  logging_out: 'Déconnexion…',
  name_or_pseudonym: 'Nom ou pseudonyme',
  email: 'Courriel',
  email_instr: 'Courriel de contact, visible uniquement par les administrateurs.',
  password: 'Mot de passe',
  signup_password: 'Mot de passe d’inscription',
  signup_password_users_instructions:
    'Si vous ne connaissez pas ce mot de passe, vous pouvez le demander par courriel à',
  no_accounts_yet: 'Aucun compte n’a encore été créé.',
  no_accounts_to_show: 'Aucun compte à afficher',
  login_no_account_matches: 'Aucun compte ne porte ce nom',
  show_all_accounts: 'Afficher tous les comptes',
  remove_account: 'Supprimer ce compte',
  remove_account_name: 'Supprimer le compte {name}',
  remove_account_expl:
    'Seul le compte sera supprimé, tous ses contenus (espaces, projets, médias et publications) seront conservés.',
  connection_lost_in: 'La connexion au serveur a été perdue.',
  attempting_to_reconnect_in: 'Nouvelle tentative de connexion dans :',
  try_reconnect_now: 'Réessayer maintenant',
  reconnecting: 'Tentative de reconnexion…',
  if_issues_contact: 'Si vous rencontrez régulièrement cette erreur, veuillez contacter ',
  recover_password: 'Récupérer le mot de passe',
  ask_admin_to_recover:
    'Demandez à un administrateur : sur la page de votre compte, il peut vous donner un nouveau mot de passe.',
  please_contact_to_recover:
    'Veuillez envoyer un courriel à l’adresse suivante en indiquant votre nom d’utilisateur pour récupérer un nouveau mot de passe :',
  add_to_instance_admin: 'Ajouter aux administrateurs de cette instance',
  wrong_signup_password: 'Mot de passe incorrect',
  account_created: 'Le compte a été créé',
  login_has_ended: 'Vous n’êtes plus connecté·e',
  login_again:
    'Vous vous êtes peut-être déconnecté·e dans une autre fenêtre. Reconnectez-vous pour continuer.',
  logged_in: 'Connexion au compte en cours, la page va se recharger…',
  click_here_to_read: 'Cliquez ici pour les lire',
  i_read_and_accept_terms: 'J’ai lu et j’accepte les conditions d’utilisation',
  not_logged_in: 'Utilisateur sans compte',
  accounts_displayed: 'Comptes affichés : {count} / {total}',
  other_devices_connected: 'Autres appareils connectés',
  set_new_password_for_account: 'Choisissez un nouveau mot de passe pour le compte',
  reset_password: 'Réinitialiser le mot de passe',
  resetting_password: 'Réinitialisation du mot de passe...',
  failed_to_reset_password: 'Le mot de passe n’a pas pu être réinitialisé',
  no_email_for_account: 'Aucun courriel n’est associé à ce compte.',
  recover_via_email: 'Récupérer par courriel',
  click_to_send_recovery_mail:
    'En cliquant sur le bouton ci-dessous, un courriel vous sera envoyé avec un lien de réinitialisation du mot de passe du compte <b>{account_name}</b>.',
  recovery_mail_sent_to:
    'Un courriel vous a été envoyé avec un lien de réinitialisation du mot de passe du compte <b>{account_name}</b> sur l’adresse <b>{email}</b>.',
  recovery_mail_sent_to_instructions: 'Si vous ne le trouvez pas, regardez dans vos courriers indésirables.',
  password_reset_successful: 'Le mot de passe a été changé. Vous pouvez maintenant vous connecter.',
  opened_page: 'Page ouverte',
}
