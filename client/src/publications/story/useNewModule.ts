import { nextTick, ref, watch } from 'vue'
import type { MetaFilename } from '#common/publications.ts'
import type { ContentPath } from '#common/records.ts'
import { hub } from '@/core/hub.ts'
import { root } from '@/core/root.ts'
import { writesElsewhere } from '@/text/typed-ahead.ts'

/**
 * Name the module that somebody just added: as soon as it is here, the page leads there and opens it, unless they write
 * somewhere else by then, or are in a dialog, such as the camera with which they take the next picture.
 */
export function useNewModule(publication_path: () => ContentPath, shown: () => readonly MetaFilename[]) {
  const to_open = ref<MetaFilename>()

  watch(
    () => to_open.value !== undefined && shown().includes(to_open.value),
    async (is_here) => {
      if (!is_here) return
      const name = to_open.value!
      if (writesElsewhere() || root.modal_is_opened) return void (to_open.value = undefined)
      await nextTick()
      const path = `${publication_path()}/${name}`
      const scroll = () =>
        hub.emit(`publication.story.scrollTo.${path}`, { behavior: 'smooth', block: 'center' })
      scroll()
      await nextTick() // far from the window, it is only made now
      hub.emit(`module.enable_edit.${name}`)
      hub.emit('publication.map.openPin', path)
      to_open.value = undefined
      await nextTick() // the module that was open before folds its tools, which ends the scroll
      scroll()
    },
    { flush: 'post' },
  )

  return to_open
}
