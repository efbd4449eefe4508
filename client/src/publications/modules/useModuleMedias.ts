import { computed, ref } from 'vue'
import { parentPath } from '#common/paths.ts'
import type { ModuleRecord } from '#common/publications.ts'
import type { FileRecord, SourceMedia } from '#common/records.ts'
import { includeMedias } from '@/core/medias/publication-medias.ts'
import { getSourceMedia } from '@/core/medias/source-medias.ts'
import { getFromCache } from '@/core/rights.ts'
import { telling } from '@/core/telling/tell-failure.ts'
import { useStepSave } from '@/kit/saving/useStepSave.ts'
import { deleteOwnMedias } from '../structure/modules.ts'
import type { JoiningMedia } from './create-modules.ts'
import { addMedias, keysOf, moveMedia, removeMedia, setMediaOptions } from './media-list.ts'

export interface ShownMedia {
  key: string
  entry: SourceMedia
  /** Absent when the media is gone; editors see that, so that they can take it out. */
  _linked_media?: FileRecord
}

/** The medias of a module and what editors do with them. Every change is one step on the list as it is stored. */
export function useModuleMedias({
  module,
  can_edit,
  most,
  onEmptied,
}: {
  module: () => ModuleRecord
  can_edit: () => boolean | undefined
  /** How many are shown. */
  most: () => number | false
  /** The last media was taken out. */
  onEmptied: () => void
}) {
  const publication_path = parentPath(module().$path)
  const project_path = parentPath(parentPath(publication_path))

  const { value: entries, change } = useStepSave<readonly SourceMedia[]>({
    path: () => module().$path,
    stored: () => ({ source_medias: module().source_medias }),
    read: ({ source_medias }) => (Array.isArray(source_medias) ? source_medias : []),
    write: (entries) => ({ source_medias: entries.map(({ _media, ...entry }) => entry) }),
  })

  const shown = computed<ShownMedia[]>(() => {
    const keys = keysOf(entries.value)
    const all = entries.value.flatMap((entry, place) => {
      const key = keys[place]!
      const media = getSourceMedia({ source_media: entry, folder_path: publication_path })
      if (media && media.$status !== 'missing') return { key, entry, _linked_media: media }
      return can_edit() && isKnown(entry) ? { key, entry } : []
    })
    return all.slice(0, most() || undefined)
  })
  /** Whether a media would be there, or its folder has yet to arrive. */
  const isKnown = ({ _media, meta_filename }: SourceMedia) =>
    Boolean(_media ?? getFromCache(meta_filename ? publication_path : project_path)?.$files)

  const is_ordering = ref(false)

  return {
    publication_path,
    shown,
    /** Whether the dialog is open in which they are put in order. */
    is_ordering,
    startOrdering: () => (is_ordering.value = true),
    stopOrdering: () => (is_ordering.value = false),

    /** Answers whether they are stored. */
    async add(medias: readonly JoiningMedia[]): Promise<boolean> {
      const added = await includeMedias(medias, publication_path)
      return added !== undefined && change(addMedias(added))
    },

    /** A media that moved elsewhere keeps its file. */
    async remove(key: string, { remove_source = true } = {}) {
      const { meta_filename } = shown.value.find((media) => media.key === key)?.entry ?? {}
      if (!(await change(removeMedia(key)))) return
      if (meta_filename && remove_source)
        await telling(() => deleteOwnMedias({ publication_path, meta_filenames: [meta_filename] })).catch(
          () => {},
        )
      if (!entries.value.length) onEmptied()
    },

    move: (key: string, next?: string) => change(moveMedia(key, next)),
    setFit: (key: string, objectFit: 'cover' | 'contain') =>
      change(setMediaOptions(new Map([[key, { objectFit }]]))),
    setWidths: (widths: ReadonlyMap<string, number>) =>
      change(setMediaOptions(new Map([...widths].map(([key, width_fraction]) => [key, { width_fraction }])))),
  }
}

export type ModuleMedias = ReturnType<typeof useModuleMedias>
