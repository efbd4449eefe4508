/*
 * Words in French what surrounds the content: the home page, lists of projects, units of file
 * size, and notices about work that waits, fails or gets lost. loadTexts brings these strings in
 * with the whole French catalogue and keeps the promise, so later calls for the same language
 * share one import. None of them has a name in braces or a bar, so compose returns them unchanged
 * whatever values it is given.
 */
import type { frame as en } from '../en/frame.ts'

/**
 * The notices tell the reader what to do next, and that is what sets similar ones apart:
 * task_has_failed invites another try, took_too_long asks for something shorter or smaller, and
 * cant_be_read_now asks for patience. Exchanging two of them would send people the wrong way.
 * meta.txt in record_is_damaged is a file name and stays as it is in each language. a_foss_made_by
 * contains &nbsp;, which turns into a space only where the text is shown as markup. The endings
 * _projects here and _topics among the discussions keep the explanations of public and private
 * apart in the one flat catalogue.
 */
export const frame: Record<keyof typeof en, string> = {
  a_foss_made_by:
    'Cette plateforme utilise tresk, un logiciel libre et gratuit créé par une communauté de designers, enseignants, artistes, développeurs, makers,&nbsp;…!',
  go_home: 'Retour à l’accueil',
  spaces: 'Les espaces',
  spaces_instr:
    'Chaque espace contient un ensemble de projets liés à un groupe, un lieu ou un thème particulier.',
  space_is_private: 'Cet espace est privé, seuls ses contributeurs et référents peuvent le consulter.',
  project_is_private: 'Ce projet est privé, seuls ses contributeurs et référents peuvent le consulter.',
  my_projects: 'Mes projets',
  my_projects_instr: 'Cette liste affiche tous les projets dont vous êtes référent ou contributeur.',
  projects_pinned: 'Projets épinglés',
  all_projects: 'Tous les projets',
  all_projects_instr:
    'Cette liste affiche l’ensemble des projets documentés sur ce tresk, indépendamment de leurs espaces respectifs.',
  create_a_project: 'Créer un projet',
  import_a_project: 'Importer un projet',
  list_of_projects: 'Liste des projets',
  creating_thumb: 'Création des vignettes',
  bytes: 'octets',
  kb: 'ko',
  mb: 'Mo',
  gb: 'Go',
  page_content: 'Contenu de la page…',
  public_status_explanations_projects:
    'Le projet sera visible par toutes les personnes qui ont accès à cet espace.',
  private_status_explanations_projects:
    'Ce projet ne sera pas affiché avec les autres, il sera accessible uniquement à ses contributeurs.',
  space_was_removed: 'Cet espace a été supprimé',
  action_not_allowed: 'Cette action n’est pas autorisée',
  confidentiality: 'Confidentialité',
  folder_not_public: 'Ce contenu n’est pas public. Pour y accéder, son auteur doit le rendre public.',
  today: 'Aujourd’hui',
  part_is_missing: 'Il manque ici une partie du programme. Rechargez la page pour continuer.',
  is_gone: 'Ceci n’existe plus.',
  task_has_failed: 'Ce travail n’a pas pu être terminé. Vous pouvez réessayer.',
  cant_be_read_now: 'Ceci ne peut pas être lu pour le moment. Cela reviendra tout seul.',
  record_is_damaged:
    'Ceci est toujours là, mais son fichier meta.txt est abîmé. La personne qui s’occupe de tresk peut le reprendre d’une sauvegarde.',
  is_open_elsewhere:
    'Un programme a ceci ouvert sur l’ordinateur où tourne tresk. Fermez-le là-bas, puis réessayez.',
  disk_is_full: 'Il n’y a plus de place sur le serveur. La personne qui s’en occupe doit en libérer.',
  waits_its_turn: 'Attend son tour',
  task_was_lost: 'Le serveur a redémarré entre-temps et ce travail a été perdu. Vous pouvez le relancer.',
  took_too_long:
    'C’était trop long et le travail a été arrêté. Essayez avec quelque chose de plus court ou de plus petit.',
  film_too_long: 'Ce film serait trop long. Raccourcissez-le ou choisissez une taille plus petite.',
  film_too_large: 'Cette image est trop grande pour le serveur. Choisissez une taille plus petite.',
  media_is_missing: 'Une photo, un son ou un film qui en fait partie n’existe plus.',
  too_large_for_proxy:
    'C’est trop volumineux pour arriver jusqu’au serveur. La personne qui s’occupe du serveur peut y remédier.',
  record_too_long:
    'C’est trop long pour être enregistré. Raccourcissez, ou placez les longs textes dans un fichier à part.',
}
