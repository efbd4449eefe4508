import { computed, ref } from 'vue'
import { lastSegment } from '#common/paths.ts'
import type { ChapterRecord, GridArea, PublicationRecord } from '#common/publications.ts'
import type { FileRecord, SourceMedia } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { getGridEmbeddedSourceMedias, getSourceMedia } from '@/core/medias/source-medias.ts'
import { telling } from '@/core/telling/tell-failure.ts'
import { stepsBy } from '@/kit/lists/order.ts'
import { isSame } from '@/kit/saving/useFieldSave.ts'
import { useStepSave } from '@/kit/saving/useStepSave.ts'
import { deleteOwnMedias, discard } from '../../structure/modules.ts'
import { addAreaAtCell, chainOf, gridSizeOf, letterOf, type Cell } from './areas.ts'

const by_id = stepsBy((area: GridArea) => area.id)

export const isText = (file?: FileRecord) => file?.$type === 'text' || file?.content_type === 'markdown'

interface Place {
  chapter: ChapterRecord
  publication: PublicationRecord
}

/** The areas of a grid chapter, which several people may arrange and fill at once. */
export function useGridAreas(place: Place) {
  const { value: areas, change } = useStepSave<readonly GridArea[]>({
    path: () => place.chapter.$path,
    stored: () => ({ grid_areas: place.chapter.grid_areas }),
    read: ({ grid_areas }) => (grid_areas as GridArea[] | undefined) ?? [],
    write: (grid_areas) => ({
      grid_areas,
      source_medias: getGridEmbeddedSourceMedias({ grid_areas: [...grid_areas] }),
    }),
  })
  const size = computed(() => gridSizeOf(place.chapter))

  const fileOf = ({ source_medias }: GridArea) =>
    getSourceMedia({ source_media: source_medias?.[0], folder_path: place.publication.$path })

  /** A text fills all areas of its chain. */
  function getAreaType(area: GridArea): 'text' | 'image' | undefined {
    if (isText(fileOf(chainOf(letterOf(area), areas.value)[0]!))) return 'text'
    const file = fileOf(area)
    if (isText(file)) return 'text'
    return file?.$type === 'image' ? 'image' : undefined
  }

  const addArea = (cell: Cell, continued?: string) => change(addAreaAtCell(cell, continued))

  /** One entry for each change that isn't stored yet. */
  const saved_now = ref<string[]>([])
  const isBeingSaved = ({ id }: GridArea) => saved_now.value.includes(id)
  async function changeArea(id: string, fields: Partial<GridArea>) {
    saved_now.value.push(id)
    const is_changed = await change(by_id.changed(id, fields))
    saved_now.value.splice(saved_now.value.indexOf(id), 1)
    return is_changed
  }

  /** Its text goes last: should the list not be saved, nothing is lost. */
  async function removeArea(id: string) {
    let removed: GridArea | undefined
    const is_removed = await change(
      (areas) => {
        removed = areas.find((area) => area.id === id) ?? removed
        return by_id.without(id)(areas)
      },
      { removes: true },
    )
    const file = removed && fileOf(removed)
    const text = removed?.source_medias?.[0]?.meta_filename
    if (!is_removed || !text || !isText(file)) return
    await deleteOwnMedias({ publication_path: place.publication.$path, meta_filenames: [text] }).catch(
      console.warn,
    )
  }

  /** Only while it holds what somebody saw there: by now, a classmate may write in it. */
  const fill = ({ id, source_medias }: GridArea, fields: Partial<GridArea>) =>
    change((areas) =>
      isSame(areas.find((area) => area.id === id)?.source_medias, source_medias)
        ? by_id.changed(id, fields)(areas)
        : undefined,
    )

  /** Gives an empty area a text of its own; resolves with its name, or with nothing when there is none. */
  async function createText(seen: GridArea) {
    const { id } = seen
    const publication_path = place.publication.$path
    const { meta_filename } = await telling(() =>
      api.uploadText({
        path: publication_path,
        filename: `${lastSegment(place.chapter.$path)}-${id}_text.md`,
        additional_meta: { content_type: 'markdown' },
      }),
    )
    await fill(seen, { source_medias: [{ meta_filename }] })
    const area = areas.value.find((area) => area.id === id)
    if (area?.source_medias?.[0]?.meta_filename === meta_filename) return meta_filename
    // Somebody else was faster, or it couldn't be saved.
    await discard({ publication_path, meta_filenames: [meta_filename] })
  }

  const setPicture = (seen: GridArea, source_media: SourceMedia) =>
    fill(seen, { source_medias: [source_media], objectFit: 'cover', objectPosition: 'center' })

  return {
    ...{ areas, size, fileOf, getAreaType, isBeingSaved },
    ...{ addArea, changeArea, removeArea, createText, setPicture },
  }
}
