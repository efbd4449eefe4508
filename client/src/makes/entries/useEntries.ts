import { computed } from 'vue'
import type { EntryRecord, MakeRecord } from '#common/makes.ts'
import type { MetaFilename } from '#common/publications.ts'
import type { FileRecord, MediaType } from '#common/records.ts'
import { moveBefore, without } from '@/kit/lists/order.ts'
import { listField, useStepSave } from '@/kit/saving/useStepSave.ts'
import { firstMedia, getModulesForSection, getSectionsWithProps } from '@/publications/structure/lookups.ts'
import { deleteModule, discard, insertModuleMetaFilenamesToList2 } from '@/publications/structure/modules.ts'
import { createFirstSection } from '@/publications/structure/sections.ts'

/** One picture or film in its place. */
export interface Entry {
  name: MetaFilename
  record: EntryRecord
  /** Nothing when it has left the project. */
  media?: FileRecord
  /** Otherwise the recipe leaves it out. */
  is_in_film: boolean
}

/** What a montage or an animation is made of, in its order, and the ways to change that. */
export function useEntries(make: () => MakeRecord, usable_types: MediaType[]) {
  const section = computed(() => getSectionsWithProps({ publication: make(), group: 'sections_list' })[0])
  const { value: names, change } = useStepSave({
    path: () => section.value?.$path,
    ...listField(
      () => 'modules_list',
      () => section.value?.modules_list,
    ),
  })

  /** A file that only claims to be a picture has no size, and would end the whole film. */
  const isUsable = (media?: FileRecord) =>
    media?.$type !== undefined &&
    usable_types.includes(media.$type) &&
    (!media.$infos || Boolean(media.$infos.width))

  const entries = computed<Entry[]>(() =>
    getModulesForSection({
      publication: make(),
      section: section.value && { $path: section.value.$path, modules_list: [...names.value] },
    }).map(({ meta_filename, _module }) => {
      const media = firstMedia(_module) || undefined
      return { name: meta_filename, record: _module, media, is_in_film: isUsable(media) }
    }),
  )

  /** Lists new entries above another, or last. The list itself begins with the first of them. */
  async function add(meta_filenames: MetaFilename[], above?: MetaFilename) {
    const publication = make()
    const place = entries.value.findIndex(({ name }) => name === above)
    try {
      await insertModuleMetaFilenamesToList2({
        publication,
        section: section.value ?? (await beginList()),
        index: place === -1 ? undefined : place,
        meta_filenames,
      })
    } catch {
      await discard({ publication_path: publication.$path, meta_filenames }) // It was told.
    }
  }

  async function beginList() {
    const empty = { modules_list: [] }
    const name = await createFirstSection({ publication: make(), additional_meta: empty })
    return { $path: `${make().$path}/${name}`, ...empty }
  }

  /** Puts an entry at a place, counted from 0. */
  function move(name: MetaFilename, place: number) {
    const others = entries.value.filter((entry) => entry.name !== name)
    return change(moveBefore(name, others[place]?.name))
  }

  /** The media stays in the project. */
  async function remove({ name, record }: Entry) {
    try {
      await deleteModule({ module: record, with_content: true })
      await change(without(name))
    } catch {
      // It was told, and the entry is still there.
    }
  }

  return { entries, add, move, remove }
}
