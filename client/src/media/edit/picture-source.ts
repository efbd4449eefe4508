import type { FileRecord } from '#common/records.ts'
import { getFirstThumbURLForMedia, makeMediaFilePath } from '@/core/medias/media-urls.ts'

/**
 * Where a picture is read from to be edited. Browsers open most drawings as small as a stamp, so for them the server's
 * own picture counts.
 */
export const pictureSource = (media: FileRecord) =>
  (/\.svg$/i.test(media.$media_filename ?? '') &&
    getFirstThumbURLForMedia({ file: media, resolution: 1600 })) ||
  makeMediaFilePath({ ...media, with_timestamp: true })
