import type { FileRecord } from '#common/records.ts'
import { getFilenameWithoutExt } from '@/core/values/paths.ts'

/** PNG images stay what they are, with what is transparent in them; all others become JPEG. */
export const staysPng = ({ $media_filename = '' }: FileRecord) => $media_filename.endsWith('.png')

/** An edited image as the data address that is shown and sent. */
export const encode = (canvas: HTMLCanvasElement, media: FileRecord) =>
  staysPng(media) ? canvas.toDataURL('image/png') : canvas.toDataURL('image/jpeg', 0.92)

export const editedName = (media: FileRecord, what: 'edit' | 'blur' = 'edit') =>
  `${getFilenameWithoutExt(media.$media_filename ?? '')}_${what}${staysPng(media) ? '.png' : '.jpg'}`
