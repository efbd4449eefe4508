/*
 * Holds the French texts about projects, spaces, events, licences and remixing, with the
 * introductions to the panes of a project. The English catalogue serves here purely as a type,
 * setting which keys must exist. Most texts are fixed strings; the explanation of the copyleft
 * licence is put together when the module loads, from an address in sites and the markup that link
 * returns. At run time a text is found by its whole key, then the values given by the caller
 * replace the names in braces, as in download_project.
 */
import type { projects as en } from '../en/projects.ts'
import { sites } from '../../sites.ts'
import { link } from '../link.ts'

/**
 * A full Record makes a missing key a type error, so a key added in English must be translated
 * here too. Callers are checked against the names in the English text, so {name} must keep its
 * spelling: with name "Robot", remove_project gives "Supprimer le projet Robot". Texts with tags,
 * such as admins_edit_text_here, need tMarkup, which keeps those tags and escapes the values. The
 * dots in 'instructions.pane.make' are plain characters of one flat key, not a path;
 * tValue('make', 'instructions.pane.') would find it, as it joins prefix and value first.
 */
export const projects: Record<keyof typeof en, string> = {
  welcome_to_tresk: 'Bienvenue sur tresk !',
  description: 'Description',
  alphabetical: 'Ordre alphabétique',
  subtitle: 'Sous-titre',
  search_in_title_desc_kw: 'Rechercher dans les titres, descriptions, mots-clés, machines et matériaux.',
  search_in_title: 'Rechercher dans les titres',
  search_by_name: 'Rechercher par nom',
  create_a_space: 'Créer un espace',
  spaces_pinned: 'Espaces épinglés',
  create_an_event: 'Créer un événement',
  not_specified_f: 'Non précisée',
  reset_all: 'Tout réinitialiser',
  filter: 'Filtrer',
  choose_a_pane: 'Choisissez un volet pour commencer !',
  download_project: 'Télécharger le projet {name}',
  download_project_instr:
    'Vous pourrez l’importer dans n’importe quel autre tresk (hors ligne ou en ligne, tant qu’il est en version 11 ou 12).',
  download_space: 'Télécharger l’espace {name} et tous les projets qu’il contient',
  remove_project: 'Supprimer le projet {name}',
  remove_space: 'Supprimer cet espace et tous ses contenus',
  machines_and_materials: 'Machines et matériaux',
  restore_spaces: 'Restaurer des espaces',
  panes: 'Volets',
  panes_hidden_in_project_instr:
    'Les volets affichés sont cochés. Décochez un volet pour le masquer dans la barre du projet. Ce réglage s’applique à tous les contributeurs.',
  collect: 'Collecter',
  publish: 'Publier',
  projects_you_edited_last: 'Les derniers projets que vous avez modifiés',
  other_events: 'Autres événements',
  start_date: 'Date de début',
  end_date: 'Date de fin',
  created_during: 'Créé pendant',
  project_can_be_remixed: 'Ce projet peut être remixé',
  remix_this_project: 'Remixer ce projet',
  authors_and_license: 'Auteurs et licence',
  authors: 'Auteurs',
  license: 'Licence',
  licence_instructions: 'Indique aux autres ce qu’ils peuvent faire des contenus de ce projet.',
  files: 'Fichiers',
  project_title_instructions: 'Choisissez un titre court qui dit de quoi parle le projet.',
  admins_edit_text_here: `Pour modifier le nom de cette instance, ce texte et les réglages, connectez-vous avec un compte administrateur en cliquant sur <i>Se Connecter</i> en haut à droite de la page.
    <br><br>Le compte administrateur par défaut est <b>admin</b>.`,
  admins_edit_text_below:
    'Pour modifier ce texte, cliquez sur l’icône engrenage en haut à droite de la page.',
  creativecommons_by_sa: 'Creative Commons BY SA',
  creativecommons_by_sa_explanations: 'Attribution – Partage dans les mêmes conditions',
  all_rights_reserved: 'Tous Droits Réservés',
  custom_license: 'Autre licence',
  fill_out_your_license: 'Écrivez les conditions de votre licence',
  copyleft: 'Art Libre / Copyleft',
  copyleft_explanations: `Voir ${link(sites.freeArtLicense, { title: 'Site de Art Libre' })} pour une explication de cette licence`,
  remix_of: 'Remix de',
  title_of_remix: 'Titre du remix',
  remix: 'Remixer',
  destination_space: 'Espace de destination',
  destination_space_remix: 'Espace du remix',
  display_as_public: 'Vue publique',
  space_admin_instructions:
    'Les référents d’un espace peuvent le modifier ou le supprimer, ainsi que tous ses contenus (y compris ceux qui sont privés). Ils peuvent aussi modifier la liste des référents et des contributeurs.',
  space_contrib_instructions:
    'Les contributeurs d’un espace peuvent uniquement y créer des projets. Ils ne peuvent ni modifier ni supprimer cet espace ou les projets dont ils ne sont pas référents.',
  event_does_not_exit: 'Cet événement n’existe pas',
  not_allowed_to_remix_folder: "Ce projet n'autorise pas le remix. Contactez ses référents si nécessaire.",
  dm_instr:
    'Dans cet espace ou dans un autre où vous pouvez créer des projets. Toutes les propriétés et tous les contenus (médias, fabrications, publications) seront copiés.',
  restore_projects: 'Restaurer des projets',
  folder_copied: 'La copie est prête',
  non_contributor: 'Non contributeur',
  space_title: 'Titre de l’espace',
  no_spaces: 'Aucun espace à afficher',
  all_content: 'Tous les contenus',
  'instructions.pane.capture':
    'Prenez des photos, filmez, enregistrez des sons, animez ou dessinez. Tout ce que vous enregistrez rejoint les médias du projet.',
  'instructions.pane.collect':
    'Retrouvez ici tous les médias du projet. Importez des fichiers, puis triez-les et décrivez-les.',
  'instructions.pane.make':
    'Transformez vos médias : un montage, une animation, une image parlante ou un effet.',
  'instructions.pane.publish':
    'Racontez votre projet : réunissez médias et textes dans un récit, un livre, des pages ou une carte.',
  'instructions.pane.notes_todo': 'Notez ce qui reste à faire et cochez-le ensemble.',
  'instructions.pane.chats': 'Parlez du projet avec les autres.',
}
