/*
 * Words the settings of an instance in French, under the same keys as the English table. The keys
 * are compared when the program is compiled; at run time this table stands by itself and needs
 * just sites and link, which build the link in font_instr on import. loadTexts fetches it as part
 * of the French catalogue when that language is first asked for, and again after a failed attempt.
 * As has_all_texts counts French as complete, a gap here would contradict what that list promises.
 */
import type { admin as en } from '../en/admin.ts'
import { sites } from '../../sites.ts'
import { link } from '../link.ts'

/**
 * The Record type asks for every key of the English table and refuses unknown ones, so a setting's
 * text is added or removed in both languages together. It says nothing about meaning: if a rule
 * changes in English, such as which folders are refused for storage, the French sentence must be
 * changed by hand. Texts in backticks that run over several lines keep the line break and the
 * indent in the string; markup shows these as one space, plain text would not. The curly
 * apostrophe ’ lets words like l’instance stand in single quotes, where a straight one would end
 * the string.
 */
export const admin: Record<keyof typeof en, string> = {
  suggested_cat_kw: 'Catégories et mots-clés suggérés',
  list_of_suggestions: 'Liste de suggestions',
  create_suggestion_list_for: 'Créer une liste de suggestions pour',
  instance_admins_and_admins: 'Administrateurs de cette instance',
  name_of_instance: 'Nom de l’instance',
  name_of_instance_instructions: `Par exemple, <b>Documentation du fablab de Rennes</b>, <b>tresk de la classe de CM</b>, etc.
    Apparaîtra sur la page d’accueil et dans l’onglet du navigateur.`,
  presentation_of_instance: 'Présentation de l’instance',
  presentation_of_instance_instructions: 'Apparaîtra uniquement sur la page d’accueil.',
  general_password: 'Mot de passe général',
  general_password_instructions: `Limite l’accès aux projets aux visiteurs qui ont ce mot de passe. La page d’accueil restera accessible et
    pourra afficher un courriel de contact pour demander l’accès, si nécessaire. Laissez le champ vide pour que l’accès soit ouvert à tout le monde.`,
  account_group: 'Groupe de comptes',
  signup_password_instructions:
    'Seules les personnes qui connaissent ce mot de passe peuvent créer un compte. Laissez le champ vide pour que tout le monde puisse le faire.',
  restart_to_apply:
    'Fermez et redémarrez tresk manuellement ou avec le bouton ci-dessous pour que le réglage prenne effet.',
  restart: 'Redémarrer',
  refresh_window_to_see_changes: 'Recharger la page pour voir les changements',
  path_to_content: 'Emplacement du dossier des contenus',
  path_to_content_instructions: `Attention, fonctionnalité avancée !
    Le chemin ci-dessous indique l’emplacement du dossier qui contient les contenus de tresk. Si vous changez ce chemin, il est fortement recommandé d’utiliser un dossier vide ou un dossier qui contient uniquement des contenus créés par la version 10 de tresk. Redémarrez tresk pour que ce réglage prenne effet.`,
  administration_and_access_control: 'Administration et accès',
  logo_and_images: 'Logo et images',
  fonts: 'Police de caractères',
  add_font: 'Ajouter une police de caractères',
  font_instr: `Importez d’abord les 4 fichiers nécessaires à l’intégration d’une nouvelle police de caractères au format woff2. Indiquez ensuite pour chaque élément le fichier correspondant. Pour télécharger des familles de caractères, vous pouvez utiliser ${link(sites.fontTool, { text: 'google-webfonts-helper' })}.`,
  font_regular: 'Normal (400)',
  font_bold: 'Gras (700)',
  font_normal: 'Normal',
  font_italic: 'Italique',
  storage: 'Stockage',
  contactmail_of_instance_instructions:
    'Affiché aux visiteurs pour obtenir plus d’informations, récupérer le mot de passe d’un compte ou demander le mot de passe général s’il y en a un.',
  hero_background_color: 'Couleur de fond du visuel d’accueil',
  text_background_color: 'Couleur de fond du texte',
  favicon_image: 'Icône de l’onglet',
  favicon_image_instr: 'Apparaîtra dans l’onglet du navigateur.',
  topbar_image: 'Logo de la barre du haut',
  topbar_image_instr: 'En haut à gauche de l’écran. Un clic dessus ramène à la page d’accueil.',
  hero_image: 'Visuel d’accueil',
  hero_image_instr: '',
  remove_category: 'Supprimer cette liste',
  add_category: 'Ajouter une catégorie',
  end: 'Fin',
  instance_admin_instructions:
    'Peuvent consulter, modifier et supprimer tous les contenus (espaces, projets, comptes, sujets de discussion). Ils ont aussi accès à ces réglages et peuvent les modifier.',
  instance_contrib_instructions: 'Peuvent uniquement créer des espaces et les gérer.',
  require_signup_to_contribute: 'Exiger un compte pour contribuer',
  require_mail_to_signup: 'Exiger un courriel pour créer un compte',
  enable_events: 'Activer la fonctionnalité « événements »',
  create_this_page: 'Créer cette page',
  open_terms_page: 'Ouvrir les conditions d’utilisation',
  terms_confidentiality_in_footer: 'Afficher un lien en bas de la page d’accueil',
  users_must_accept_terms_to_signup:
    'Les utilisateurs doivent accepter les conditions d’utilisation pour s’inscrire',
  open_confidentiality_page: 'Ouvrir la page de confidentialité',
  terms_confidentiality_infos: `Les champs suivants vous permettent de créer des pages qui précisent les conditions
    d’utilisation et les règles de confidentialité de votre instance.
    Un lien vers ces pages peut être placé en bas de la page d’accueil,
    ainsi qu’en bas du formulaire d’inscription.
    En France et dans tous les pays de l’Union européenne, ces pages doivent être
    remplies pour informer les utilisateurs de ces règles.`,
  cookies_info: `Dans cette version de tresk, aucun suivi des visites n’est effectué et les seuls cookies conservent des informations techniques anonymes
    (comme la langue, les caméras utilisées, etc.).`,
  enable_indexing: 'Permettre aux moteurs de recherche d’afficher cette instance',
  remove_permanently: 'Supprimer définitivement les contenus',
  remove_permanently_true: 'Les contenus seront supprimés définitivement et ne pourront pas être récupérés.',
  remove_permanently_false: 'Les contenus seront déplacés dans un sous-dossier (comme une corbeille).',
  upload_max_file_size_in_mo: 'Taille maximale des fichiers importés ou captés',
  umo_instructions: 'En mégaoctets (par défaut 10 000, soit environ 10 Go).',
  start_by_uploading_images: 'Commencez par importer des images, puis choisissez où chacune apparaît.',
  enable_chats: 'Activer les discussions',
  enable_chats_instructions:
    'La fonctionnalité de discussion permet aux utilisateurs connectés de créer des sujets, puis d’échanger des messages selon les droits de chaque sujet. Les visiteurs qui ne sont pas connectés ne peuvent pas créer de sujet. Une fois la fonctionnalité activée, cliquez sur la bulle en haut à droite de l’écran pour y accéder.',
  debug_logs: 'Journaux d’activité',
  logs_panel_instructions:
    'Ce panneau affiche les journaux disponibles sur le serveur. Ces fichiers contiennent des informations sur l’activité de l’application, de son lancement à son arrêt (et, dans certains cas, les raisons d’un plantage).',
  no_logs_available: 'Aucun journal disponible',
  refresh_logs: 'Actualiser la liste',
  actions: 'Actions',
  session_crashed: 'Session interrompue par un plantage',
  session_running: 'Session en cours',
  fonts_instr:
    'Les polices de caractères servent à afficher les textes dans les blocs de texte et les publications. Les polices ajoutées sont disponibles pour tous les utilisateurs, sur toute l’instance.',
  launched: 'Lancement',
  instance_needs_admin: 'Quelqu’un doit administrer cette instance : nommez d’abord une autre personne.',
  storage_folder_is_missing: 'Ce dossier n’existe pas.',
  storage_folder_is_in_use:
    'Le programme ou les contenus actuels se trouvent dans ce dossier, ou l’inverse. Choisissez-en un autre.',
  storage_folder_is_not_empty:
    'Ce dossier contient d’autres fichiers, que tout le réseau pourrait lire. Choisissez-en un vide.',
  storage_folder_is_not_writable: 'Rien ne peut être enregistré dans ce dossier. Choisissez-en un autre.',
  content_stays_in_old_folder: 'Ce qui existe reste dans l’ancien dossier : rien n’est déplacé.',
  font_name_is_reserved: 'Le programme utilise lui-même ce nom. Choisissez-en un autre.',
  font_file_unreadable: '{name} n’est pas une typographie au format woff2.',
  list_couldnt_load: 'La liste n’a pas pu être chargée.',
  download_failed: 'Le fichier n’a pas pu être téléchargé.',
}
