import type { ErrorCode } from './errors.ts'
import type { FileRecord, FolderRecord, Place, SourceMedia } from './records.ts'

/** What publications, maps and makes are built from: records that lie as files in their folder. */

export type Template = 'page_by_page' | 'story' | 'story_with_sections' | 'cartography' | 'edition'

/** The name of a record in the same folder, such as `module-1766.meta.txt`. */
export type MetaFilename = string

export interface PublicationRecord extends FolderRecord {
  template?: Template
  /** Chapters of a story or a book, views of a map, the one section of a make. */
  sections_list?: SectionEntry[]
  /** The modules of a story without sections. */
  modules_list?: MetaFilename[]
  pages?: PageEntry[]
  /** Lengths on pages are millimetres on paper, pixels on a screen. */
  layout_mode?: 'print' | 'screen'
  page_width?: number
  page_height?: number
  /** Pages face each other, the first one stands alone. */
  page_spreads?: boolean
  page_margin_top?: number
  page_margin_bottom?: number
  /** With facing pages, the one beside the fold. */
  page_margin_left?: number
  page_margin_right?: number
  enable_pagination?: boolean
  /** Counted from 1. */
  pagn_starts_on_page?: number
  pagn_right?: number
  pagn_bottom?: number
  /** How many pages a book had when an editor last saw it laid out. */
  number_of_book_pages?: number
}

/** The medias that a publication needs in another project, and that could not be copied there. */
export interface LeftMedias {
  medias: string[]
  /** Why the first of them could not. */
  code: ErrorCode
}

export interface SectionEntry {
  meta_filename: MetaFilename
}

export interface PageEntry {
  id: string
  page_color?: string
  hide_pagination?: boolean
}

/** What a click on something on a page does. */
export interface ClickAction {
  type?: 'url' | 'page'
  url?: string
  page_id?: string
}

/** `[x, y]`: longitude and latitude, or pixels counted from the lower left corner of a picture. */
export type Point = [x: number, y: number]

/** A line, an area or a circle that somebody drew on a map. */
export interface Drawing {
  type: 'LineString' | 'Polygon' | 'Circle'
  /** The points of a line; the rings of a polygon, each closed by its first point. */
  coords?: Point[] | Point[][]
  center?: Point
  /** In the units of the points. */
  radius?: number
  stroke_width?: number
  /** `transparent` is a colour, too. */
  stroke_color?: string
  fill_color?: string
  fill_opacity?: number
  id?: string
  /** Higher ones lie above lower ones. */
  z_index?: number
  coordinate_space?: 'gps' | 'pixel'
}

/** A chapter, or a view of a map. Books add fields of their own. */
export interface SectionRecord extends FileRecord, ViewFields {
  section_title?: string
  /** Only `false` hides the title from readers. */
  section_title_is_visible?: boolean
  section_description?: string
  section_type?: string
  modules_list?: MetaFilename[]
}

export type ChapterType = 'text' | 'gallery' | 'grid' | 'story'

/** A chapter of a book. */
export interface ChapterRecord extends SectionRecord {
  /** Text when it is absent. */
  section_type?: ChapterType
  /** Empty for chapters that follow the one before on its page. */
  section_starts_on_page?: '' | 'page' | 'left' | 'right'
  /** The file that holds the text of a text chapter. */
  main_text_meta?: MetaFilename
  column_count?: number
  row_count?: number
  grid_areas?: GridArea[]
  /** The pictures of a gallery; else the medias that the chapter's texts show. */
  source_medias?: SourceMedia[]
}

/** A rectangle of a grid chapter, which holds a text or a picture. */
export interface GridArea {
  /** A letter; `A1` and `A2` go on with the text of `A`. */
  id: string
  /** Lines of the grid, counted from 1. */
  column_start: number
  column_end: number
  row_start: number
  row_end: number
  source_medias?: SourceMedia[]
  objectFit?: 'cover' | 'contain'
  objectPosition?: string
}

/** The title, the picture and their layout on the first page of a book; a text file. */
export interface CoverRecord extends FileRecord {
  cover_type?: 'front'
  cover_layout_mode?: '' | 'full_page' | 'text_top_image_down' | 'image_top_text_down'
  source_medias?: SourceMedia[]
}

/** What makes a map of a view. */
export interface ViewFields {
  section_color?: string
  link_pins?: boolean
  all_pins_icon?: '' | 'media_preview'
  map_baselayer?: string
  /** A picture of the project, for the ground `image`. */
  map_base_media_filename?: string
  map_baselayer_color?: string
  map_baselayer_opacity?: number
  map_baselayer_bw?: boolean
  map_geom_features?: Drawing[]
}

export type MediasModuleType = 'mosaic' | 'carousel' | 'files'
export type ShapeType = 'ellipsis' | 'rectangle' | 'line' | 'arrow'
export type ModuleType = MediasModuleType | ShapeType | 'text'

export interface ModuleRecord extends FileRecord {
  module_type?: ModuleType
  source_medias?: SourceMedia[]
  /** Percent of the column. */
  size?: number
  align?: 'left' | 'center' | 'right'
  location?: Place | Record<string, never>
  zoom_level?: number
  /** Written beside its pin. */
  pin_name?: string
  /** Where it stands on a page, in the page's own units. */
  page_id?: string
  x?: number
  y?: number
  width?: number
  height?: number
  rotation?: number
  z_index?: number
  locked?: boolean
  on_click?: ClickAction
  show_fs_button?: boolean
  /** How it looks on a page. */
  margins?: number
  /** From 0 to 1, as is the shadow. */
  opacity?: number
  drop_shadow?: number
  border_radius?: number
  blur?: number
  background_color?: string
  outline_color?: string
  outline_width?: number
}
