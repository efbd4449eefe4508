import type { FileRecord } from '#common/records.ts'
import type { Instructions } from '@/core/api/tasks.ts'
import { makeMediaFilePath } from '@/core/medias/media-urls.ts'
import { fileCanBeOptimized } from '@/core/medias/medias.ts'
import { getFilenameWithoutExt } from '@/core/values/paths.ts'
import { getCopyableMediaMeta } from '../edit/media-meta.ts'

/** What is to become of a media. What isn't named stays as it is. */
export interface Wishes {
  image_width?: number
  image_height?: number
  /** In kilobits a second. */
  video_bitrate?: number | 'no_video'
  audio_bitrate?: number | 'no_audio'
  /** In seconds. */
  trim_start?: number
  trim_end?: number
}

const films = /\.(flv|mov|avi|mkv|wmv|qt)$/i
const sounds = /\.(amr|wma|aif|flac|ac3|opus|alac)$/i

export type Kind = 'image' | 'video' | 'audio'

/** What a media is to people. Photos and films of phones have the type "other", and only their name tells more. */
export function kindOf({ $type, $media_filename: filename = '' }: FileRecord): Kind | undefined {
  if ($type === 'image' || $type === 'video' || $type === 'audio') return $type
  if (!fileCanBeOptimized({ filename })) return undefined
  if (films.test(filename)) return 'video'
  return sounds.test(filename) ? 'audio' : 'image'
}

/** What the server needs to make a new version of a media, beside which it will lie. */
export function conversionOf(media: FileRecord, wishes: Wishes = {}): Instructions {
  const { $media_filename } = media
  return {
    recipe: 'optimize_media',
    suggested_file_name: $media_filename ? getFilenameWithoutExt($media_filename) : 'converted',
    base_media_path: makeMediaFilePath(media),
    additional_meta: getCopyableMediaMeta(media, { $origin: 'collect', $processing: ['optimized'] }),
    ...wishes,
  }
}
