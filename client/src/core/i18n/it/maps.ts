/*
 * Gives the Italian wording for maps: positions and pins, the choice of a base map, drawing tools
 * and the hints that guide a drawing. The values are ready for use once the module is loaded,
 * including the one link, which is built at that moment from an address in sites.ts. It therefore
 * has no slot for withSites to fill, unlike the texts that point to the program's own sites.
 */
import type { maps as en } from '../en/maps.ts'
import { sites } from '../../sites.ts'
import { link } from '../link.ts'

/**
 * Keys such as OSM, IGN_MAP and STAMEN_toner must keep their capitals, since the type compares
 * them letter by letter with the English ones. In provided_by_stadiamaps, link() receives both a
 * text and a title; without the text it would show the bare address instead of the name. Its
 * result is an HTML anchor, so this entry has to be shown as markup. Strings with a straight
 * apostrophe, as in l'immagine, stand in double quotes for that reason.
 */
export const maps: Partial<Record<keyof typeof en, string>> = {
  current_position: 'Posizione attuale',
  no_position: 'Nessuna posizione',
  print_map: 'Stampa la mappa',
  print_only_basemap: 'Stampa solo la mappa di base (senza puntine né disegni)',
  cancel_position: 'Cancella la posizione',
  export_in_pdf: 'Esporta in PDF',
  pins_color: 'Colore delle puntine',
  link_pins: 'Collega le puntine',
  pin_icons: 'Icone delle puntine',
  icon: 'Icona',
  media_preview: 'Immagine sulla mappa',
  to_add_media_here_open_matching_layer:
    'Per aggiungere un media in questa posizione, crea o apri un capitolo nel pannello di destra.',
  image_basemap: 'Immagine usata come mappa di base',
  choose_image_basemap: "Scegli l'immagine usata come mappa di base",
  map_baselayer: 'Mappa di base',
  OSM: 'OpenStreetMap',
  alidade_smooth: 'Alidade Smooth',
  alidade_smooth_dark: 'Alidade Smooth (scura)',
  STAMEN_watercolor: 'Acquerello',
  STAMEN_toner: 'Toner',
  provided_by_stadiamaps: `Fornito da ${link(sites.stadiaMaps, { text: 'StadiaMaps', title: 'StadiaMaps' })}.`,
  IGN_MAP: 'Mappa IGN (solo in Francia)',
  IGN_SAT: 'Foto satellitari IGN (solo in Francia)',
  image_or_drawing: 'Immagine o disegno',
  map_baselayer_switch_locked_image:
    'Alcuni media sono già posizionati su questa immagine. Togli le loro posizioni prima di passare a una mappa di base GPS.',
  map_baselayer_switch_locked_gps:
    "Alcuni media sono già posizionati con coordinate GPS. Puoi scegliere solo un'altra mappa di base GPS.",
  bw_filter: 'Bianco e nero',
  failed_loading_tiles: 'Non è stato possibile caricare la mappa di base, puoi provare a rimpicciolire.',
  IGN_max_zoom_limits:
    "Le mappe fornite dall'IGN, l'istituto geografico francese, funzionano solo in Francia e con un livello di zoom limitato.",
  lines: 'Linee',
  freehand: 'Tracciato',
  circle: 'Cerchio',
  polygon: 'Poligono',
  search_for_a_place: 'Cerca un luogo',
  no_results: 'Nessun risultato',
  click_to_start_drawing: 'clicca per iniziare a disegnare',
  click_to_continue_drawing: 'clicca per continuare a disegnare',
  click_drag_to_draw_line: 'clicca-trascina per disegnare una linea',
  click_to_place_center: 'clicca per posizionare il centro',
  click_to_place_first_point: 'clicca per posizionare il primo punto',
  finish_drawing: 'Termina il disegno',
  or_double_click: "O doppio clic per l'ultimo punto",
  drag_to_modify: 'clicca-trascina per modificare',
  select_by_clicking: 'clicca su un disegno per selezionarlo',
}
