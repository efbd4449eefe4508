import type { ErrorCode } from './errors.ts'
/** A slash-separated path below the content folder; the root is `.`. */
export type ContentPath = string

/** Dates are `Date` on the server and ISO 8601 text once they have travelled. */
export type Moment = Date | string

/** The fields that anybody may send or store; their names and types are the schema's. */
export type Fields = Record<string, unknown>

export interface Place {
  latitude: number
  longitude: number
  zoom?: number
}

/** From each resolution in pixels to the file name of that thumbnail. */
export type ThumbsBySize = Record<number, string>
/** Images have thumbnails by size; other media have them by kind (`0`, `50pc`, `waveform`, `page-1`, `ogimage`). */
export type Thumbs = ThumbsBySize | Record<string, ThumbsBySize>
export type Cover = ThumbsBySize & { original: string }

export interface FileInfos {
  width?: number
  height?: number
  /** Height divided by width. */
  ratio?: number
  duration?: number
  location?: string
  streams?: unknown[]
  size?: number
  mtimems?: number
  hash?: string
  gps?: Place
}

export type MediaType =
  'image' | 'video' | 'audio' | 'text' | 'table' | 'pdf' | 'stl' | 'obj' | 'url' | 'other'

/** `everyone` or a list of account paths. */
export type People = 'everyone' | ContentPath[]

/** What decides who may do what in a folder. */
export interface RightsFields {
  $path?: ContentPath
  $status?: string
  $public?: boolean
  $admins?: People | 'parent_contributors' | ''
  $contributors?: People | ''
}

/** Fields that folders and files share. */
export interface SystemFields extends RightsFields {
  $path: ContentPath
  $date_created?: Moment
  $date_modified?: Moment
  $authors?: ContentPath[]
  $credits?: string
  $location?: Place | Record<string, never>
  $origin?: string
  $processing?: string[]
  /** `_active` stands for a password that is set. */
  $password?: string
  $can_be_remixed?: boolean
  $is_remix_of?: ContentPath
  /** Why nothing else is known of it, though it is there: another program holds it, or its record is damaged. */
  $cant_be_read?: ErrorCode
  $list_of_remixes?: ContentPath[]
}

export interface FolderRecord extends SystemFields {
  title?: string
  $cover?: Cover | false
  $preview?: FileRecord | ''
  $files?: FileRecord[]
  $files_count?: number
  $folders_count?: number
  $date_last_file?: Moment
  $infos?: { size: number }
  // eslint-disable-next-line @typescript-eslint/no-explicit-any -- the schema names the other fields
  [field: string]: any
}

export interface FileRecord extends SystemFields {
  $date_uploaded?: Moment
  $media_filename?: string
  $type?: MediaType
  $content?: string
  $thumbs?: Thumbs | 'no_preview'
  $infos?: FileInfos
  $archives?: TextVersion[]
  $preview?: string
  caption?: string
  keywords?: string[]
  fav?: boolean
  // eslint-disable-next-line @typescript-eslint/no-explicit-any -- the schema names the other fields
  [field: string]: any
}

/** What was removed from a folder, or from a type of folders. */
export interface Bin<Item = FolderRecord | FileRecord> {
  /** Bytes. */
  size: number
  items: Item[]
  /** Some of its pictures are still being made: whoever looks into it asks again. */
  is_unfinished?: true
}

/** Names a media that a publication shows: a file of its own, or one of its project. */
export interface SourceMedia {
  meta_filename?: string
  meta_filename_in_project?: string
  /** How older publications name a media: by its whole path. */
  path?: ContentPath
  /** The media itself, in public views and exported pages. */
  _media?: FileRecord
  [option: string]: unknown
}

/** An earlier content of a text file. */
export interface TextVersion {
  filename: string
  /** In milliseconds. */
  date?: number
  content?: string
}

/** A file of the activity journal; dates are milliseconds, unknown ones null. */
export interface JournalFile {
  filename: string
  filesize: number
  startDate: number | null
  endDate: number | null
  duration: number | null
  download_url: string
}
