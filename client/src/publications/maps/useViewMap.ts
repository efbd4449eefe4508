import { computed } from 'vue'
import type { PublicationRecord, SectionRecord } from '#common/publications.ts'
import type { FileRecord } from '#common/records.ts'
import { getSourceMedia } from '@/core/medias/source-medias.ts'
import { colorOf, linesOf, pinsOf } from './view-contents.ts'

/** What the map of a view shows, ready to be handed to it. */
export function useViewMap(publication: () => PublicationRecord, view: () => SectionRecord | undefined) {
  const pins = computed(() => pinsOf(publication(), view()))

  /** Public and exported pages bring the picture along; else it is one of the project. */
  const map_base_media = computed(() => {
    const map_base_media_filename = view()?.map_base_media_filename
    return (
      (view()?._map_base_media as FileRecord | undefined) ??
      getSourceMedia({
        source_media: { meta_filename_in_project: map_base_media_filename },
        folder_path: publication().$path,
      })
    )
  })

  const on_map = computed(() => {
    const { map_baselayer, map_baselayer_bw, map_baselayer_opacity, map_baselayer_color } = view() ?? {}
    return {
      map_baselayer: map_baselayer || undefined,
      map_baselayer_bw,
      map_baselayer_opacity,
      map_baselayer_color,
      map_base_media: map_base_media.value,
      pins: pins.value,
      lines: linesOf(pins.value, view()),
      opened_view_color: colorOf(view()),
      is_small: false,
    }
  })

  return { pins, on_map }
}
