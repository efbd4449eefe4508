import type { MakeRecord } from '#common/makes.ts'
import type { MetaFilename } from '#common/publications.ts'
import type { FileRecord } from '#common/records.ts'
import { getSourceMedia } from '@/core/medias/source-medias.ts'
import {
  getMediasAlreadyPresentInPublication,
  getSectionsWithProps,
} from '@/publications/structure/lookups.ts'

const base_fields = [
  'base_media_filename',
  'base_image_filename',
  'base_video_filename',
  'base_audio_filename',
] as const
export type BaseField = (typeof base_fields)[number]

/** The media of the project that a field names; nothing when it has gone. */
export function baseMedia(make: MakeRecord, field: BaseField): FileRecord | undefined {
  const source_media = { meta_filename_in_project: make[field] }
  return getSourceMedia({ source_media, folder_path: make.$path })
}

/** The medias of the project that a make is made of; nothing for one that can't have any yet. */
export function mediasInMake(make: MakeRecord): MetaFilename[] | undefined {
  if (make.type === 'stopmotion_animation' || make.type === 'video_assemblage') {
    const sections = getSectionsWithProps({ publication: make, group: 'sections_list' })
    return getMediasAlreadyPresentInPublication({ publication: make, sections }).other
  }
  const medias = base_fields.flatMap((field) => make[field] || [])
  return medias.length ? medias : undefined
}
