/*
 * Holds the French texts for creating, arranging, sharing, copying and exporting publications, and
 * for bringing media into them. Its keys follow the English catalogue, which is imported as a type
 * and adds nothing at run time. The instructions for a web page export are the one text assembled
 * from code: linkedTo supplies the mention of the forum tutorial as the module loads, so that part
 * is fixed before a caller asks for the text. Names in braces, by contrast, stay in the text and
 * are filled at each lookup.
 */
import type { publications as en } from '../en/publications.ts'
import { linkedTo } from '../own-sites.ts'

/**
 * Names in braces are matched by spelling and must stay untranslated: with total 12,
 * total_number_of_pages_in_publication ends in "12". The samples "2-6, 9, 12-16" show users what
 * to type, so they must remain valid input for whatever reads the field. The 767 pixels are
 * likewise prose, tied to no constant here; if the layout changes its limit, this sentence has to
 * be changed by hand. webpage_export_instructions contains tags and has to be shown as markup. Its
 * line breaks and indentation belong to the string, and HTML normally shows them as single spaces.
 */
export const publications: Record<keyof typeof en, string> = {
  table: 'Tableau',
  nothing_in_story: 'Rien ici pour l’instant. Ajoutez une photo, un film ou un texte.',
  add_files: 'Ajouter des fichiers',
  publications_pinned: 'Publications épinglées',
  create_a_publication: 'Créer une publication',
  story_width: 'Largeur du récit',
  change_section: 'Déplacer dans un autre chapitre',
  remove_section: 'Supprimer ce chapitre',
  no_publications: 'Aucune publication à afficher',
  no_files_found: 'Aucun fichier trouvé',
  show_title: 'Afficher le titre',
  no_coordinates: 'Aucune coordonnée',
  place_on_map: 'Positionner sur la carte',
  change_location: 'Changer la position',
  edit_caption_changes_for_all_medias:
    'La légende et les crédits du média d’origine seront modifiés automatiquement pour toutes les publications.',
  source_files: 'Fichiers sources',
  publications: 'Publications',
  back_to_publications: 'Retour aux publications',
  make_publication_public: 'Rendre cette publication publique',
  story_with_sections: 'Récit',
  page_by_page: 'Page à page',
  cartography: 'Cartographie',
  edition: 'Édition multisupport',
  direct_link: 'Lien direct',
  export_publi: 'Exporter la publication {name}',
  export_in_progress: 'Exportation en cours…',
  responsive: 'Fluide',
  responsive_instr:
    'Prendra toute la largeur de la fenêtre sans jamais en dépasser, avec la valeur ci-dessus comme largeur maximale.',
  not_responsive_instr:
    'La largeur du récit sera toujours la même, quelle que soit la taille de l’écran. Une barre de défilement horizontale sera ajoutée si le récit est plus large que la fenêtre.',
  public_status_explanations_publis:
    'La publication sera visible par toutes les personnes qui accèdent au projet.',
  private_status_explanations_publis:
    'La publication sera visible uniquement par les contributeurs du projet.',
  section_was_removed: 'Ce chapitre a été supprimé',
  publication_was_removed: 'Cette publication a été supprimée',
  publication_was_moved: 'Cette publication est maintenant dans un autre projet',
  dmp_instr:
    'Dans ce projet ou dans un autre où vous pouvez créer des publications. Tous les réglages et les textes seront dupliqués, et les médias (photos, vidéos, etc.) seront importés dans le volet Collecter.',
  page_to_export: 'Page à exporter',
  write: 'Écrire',
  dont_zoom: 'Ne pas zoomer',
  very_far: 'Très loin',
  very_close: 'Très près',
  created_by_publication: 'Créé par la publication {publication_title}',
  webpage_export_instructions: `Le fichier ZIP ci-dessous contient l’ensemble des contenus nécessaires à l’affichage de cette publication hors de tresk.
    <br>Pour la lire sur n’importe quel ordinateur, décompressez l’archive et ouvrez le fichier <i>index.html</i> qu’elle contient : la publication s’affiche dans le navigateur web.
    <br><br>Vous pouvez aussi la mettre en ligne : suivez pour cela le tutoriel
    ${linkedTo('forum', 'Mettre en ligne des médias et des publications')} sur notre forum.
    Choisissez un espace web où personne ne se connecte à un compte : une page web ou un programme ajouté à la publication pourrait y agir à la place du site.`,
  remove_publication: 'Supprimer la publication {name}',
  current_f: 'Actuelle',
  all_pages: 'Toutes les pages',
  all_spreads: 'Toutes les planches',
  spreads_to_export: 'Planches à exporter',
  page_number_or_interval: 'Par exemple 2-6, 9, 12-16',
  pages_to_export: 'Pages à exporter',
  spread_number_or_interval: 'Par exemple 2-6, 9, 12-16',
  total_number_of_spreads_in_publication: 'Nombre total de planches dans la publication : {total}',
  total_number_of_pages_in_publication: 'Nombre total de pages dans la publication : {total}',
  failed_to_export: 'L’exportation a échoué',
  width_alignment_grid_only_non_mobile:
    'La largeur et l’alignement de ce module (quand il est centré ou aligné à droite) ne s’appliquent que si la fenêtre mesure plus de 767 pixels de large.',
  restore_publications: 'Restaurer des publications',
  free_resources: 'Ressources libres',
  free_resources_description: 'Accédez à des médias libres issus de collections en ligne',
  import_from_project: 'Importer depuis le projet',
  import_from_project_description: 'Choisissez parmi les médias de ce projet ou d’un autre',
  loading_resources: 'Chargement des ressources…',
  downloading: 'Téléchargement…',
  failed_to_load_resources: 'Les ressources n’ont pas pu être chargées',
  resource_imported_successfully: 'La ressource a été importée',
  failed_to_import_resource: "La ressource n'a pas pu être importée",
  failed_to_load_files: 'Les fichiers n’ont pas pu être chargés',
  publication_copy_success: 'La publication a été copiée',
  publication_stays: 'La publication reste où elle est, car ces médias n’ont pas pu être copiés :',
  all_publications: 'Toutes les publications',
  no_pinned_publications: 'Aucune publication épinglée',
  image_of_story:
    'L’image montre le début du récit, ce qui tient sur une page. Un PDF le contient en entier.',
}
