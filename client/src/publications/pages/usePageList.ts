import { ref } from 'vue'
import type { ModuleRecord, PageEntry, PublicationRecord } from '#common/publications.ts'
import { listField, useStepSave } from '@/kit/saving/useStepSave.ts'
import { getModulesForPage } from '../structure/lookups.ts'
import { deleteModules, duplicateModuleWithSourceMedias } from '../structure/modules.ts'
import { newPageId, steps } from './page-list.ts'

/** What editors do with the pages of a publication. Failures are told, and the list shows again what is stored. */
export function usePageList(publication: () => PublicationRecord) {
  const { value: pages, change } = useStepSave<readonly PageEntry[]>({
    path: () => publication().$path,
    ...listField(
      () => 'pages',
      () => publication().pages,
    ),
  })

  const modulesOf = (page_id: string) =>
    getModulesForPage({ modules: (publication().$files ?? []) as ModuleRecord[], page_id })

  /** Pages whose modules are still being copied. */
  const being_copied = ref(new Set<string>())

  return {
    pages,
    being_copied,

    /** Resolves with the new page's id once it is stored. */
    async createPage({ before_id }: { before_id?: string } = {}): Promise<string | undefined> {
      const id = newPageId()
      const is_stored = await change(steps.insertBefore({ id, page_color: 'white' }, before_id))
      return is_stored ? id : undefined
    },

    async duplicatePage(id: string) {
      const page_id = newPageId()
      const modules = modulesOf(id)
      being_copied.value.add(page_id)
      try {
        if (!(await change(steps.copied(id, page_id)))) return
        for (const og_module of modules)
          await duplicateModuleWithSourceMedias({ og_module, addtl_meta_to_module: { page_id } })
      } catch {
        // It was told; what is copied stays.
      } finally {
        being_copied.value.delete(page_id)
      }
    },

    async removePage(id: string) {
      if (await change(steps.without(id), { removes: true }))
        await deleteModules(modulesOf(id)).catch(() => {})
    },

    /** Puts a page where it becomes the one at that position, counted from 0. */
    movePage(id: string, position: number) {
      const others = pages.value.filter((page) => page.id !== id)
      return change(steps.moveBefore(id, others[position]?.id))
    },

    updatePageOptions: ({ page_id, value }: { page_id: string; value: Partial<PageEntry> }) =>
      change(steps.changed(page_id, value)),
  }
}

export type PageList = ReturnType<typeof usePageList>
