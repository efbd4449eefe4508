import { computed, ref, watch } from 'vue'
import { joinPath, lastSegment } from '#common/paths.ts'
import type { MetaFilename, ModuleRecord, PublicationRecord } from '#common/publications.ts'
import type { ContentPath } from '#common/records.ts'
import { hub, onHub } from '@/core/hub.ts'

/** The module that is chosen on the open page, and the one whose content is being changed. */
export function useChosenModule(publication: () => PublicationRecord, edits: () => boolean) {
  /** May name a module that is still on its way: it is chosen once it is there. */
  const active_path = ref<ContentPath | false>(false)
  const module_being_edited = ref<ContentPath>()
  const active_module = computed(() => {
    const modules = (publication().$files ?? []) as ModuleRecord[]
    return (active_path.value && modules.find(({ $path }) => $path === active_path.value)) || undefined
  })

  onHub('module.setActive', (path) => (active_path.value = edits() && path))
  watch(edits, () => (active_path.value = false))
  watch(active_path, (path) => {
    if (module_being_edited.value !== path) module_being_edited.value = undefined
  })

  /** A new one is written in, or shown, as soon as it is there. */
  let new_path: ContentPath | undefined
  function openNew(meta_filename: MetaFilename) {
    active_path.value = module_being_edited.value = new_path = joinPath(publication().$path, meta_filename)
  }
  watch(
    active_module,
    (module) => {
      if (!module || module.$path !== new_path) return
      hub.emit(`module.panTo.${lastSegment(new_path)}`)
      new_path = undefined
    },
    { flush: 'post' },
  )

  return { active_path, active_module, module_being_edited, openNew }
}
