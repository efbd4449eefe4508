import { joinPath, parentPath, ROOT } from '#common/paths.ts'
import type {
  ContentPath,
  Cover,
  FileRecord,
  MediaType,
  Moment,
  Thumbs,
  ThumbsBySize,
} from '#common/records.ts'
import { api } from '../api.ts'
import { app_infos } from '../page/app-infos.ts'
import { publicAddress } from '../page/public-address.ts'

/** Which of its pictures stands for a media that is no image; the first that was made counts. */
const pictures: Partial<Record<MediaType, string[]>> = {
  video: ['50pc', '0'],
  audio: ['waveform'],
  stl: ['0'],
  obj: ['0'],
  pdf: ['page-1'],
  url: ['ogimage'],
}

/** So many covers are in the first window, and need not wait until the page is laid out. */
export const covers_in_window = 8

/** The address of a thumbnail, below the folder `$path`; false when the server has made none of that size. */
export function makeRelativeURLFromThumbs({
  $type,
  $path,
  $thumbs,
  resolution,
}: {
  $type?: MediaType
  $path: ContentPath
  $thumbs?: Thumbs | Cover | 'no_preview' | false
  resolution: number
}): string | false {
  if (!$type || !$thumbs || typeof $thumbs !== 'object') return false
  const kinds = $thumbs as Record<string, ThumbsBySize | undefined>
  const kind = pictures[$type]?.find((kind) => kinds[kind])
  const sizes = $type === 'image' ? ($thumbs as ThumbsBySize) : kind && kinds[kind]
  const name = sizes && sizes[resolution]
  if (!name) return false
  return `./${joinPath('thumbs', app_infos.page_is_standalone_html ? '' : api.placeNow($path), name)}`
}

export function getFirstThumbURLForMedia({ file, resolution }: { file?: FileRecord; resolution: number }) {
  if (!file) return false
  const { $type, $path, $thumbs } = file
  return makeRelativeURLFromThumbs({ $type, $path: parentPath($path), $thumbs, resolution })
}

/** Twice what a screen in full HD shows. */
const MOST_MOVING_PIXELS = 4_500_000

/**
 * Whether it moves when the file itself is shown. Browsers draw all of a picture again at each step of an animation: one of
 * 200 kB could hold gigabytes, and stop whoever opens a story with it.
 */
export function canMove({ $media_filename = '', $infos }: FileRecord): boolean {
  const { width = Infinity, height = Infinity } = $infos ?? {}
  return /\.gif$/i.test($media_filename) && width * height <= MOST_MOVING_PIXELS
}

/** A media file's path from the server's root; with a time stamp, a changed file is loaded anew. */
export function makeMediaFilePath({
  $path,
  $media_filename,
  $date_created,
  with_timestamp = false,
}: {
  $path: ContentPath
  $media_filename?: string
  $date_created?: Moment
  with_timestamp?: boolean
}): string {
  if (app_infos.page_is_standalone_html) return `./medias/${$media_filename}`
  const folder = api.placeNow(parentPath($path))
  const path = `${folder === ROOT ? '' : `/${folder}`}/${$media_filename}`
  return with_timestamp ? `${path}?v=${$date_created ? +new Date($date_created) : Date.now()}` : path
}

/** A media file's full address. */
export function makeMediaFileURL(file: { $path: ContentPath; $media_filename?: string }): string {
  const path = makeMediaFilePath(file)
  return app_infos.page_is_standalone_html ? path : location.origin + path
}

/** The bytes that a data address holds, ready to be uploaded. */
export function dataURLtoBlob(data_url?: string): Blob | null {
  if (!data_url) return null
  const [head, data] = data_url.split(',', 2) as [string, string]
  const bytes = Uint8Array.from(atob(data), (letter) => letter.charCodeAt(0))
  return new Blob([bytes], { type: head.slice(head.indexOf(':') + 1, head.indexOf(';')) })
}

/** The page that shows one media to whoever scans the code on paper. */
export const mediaPageAddress = (path: ContentPath) => `${publicAddress()}/_previewmedia?path_to_meta=${path}`
