import { computed } from 'vue'
import type { ModuleRecord, PageEntry, PublicationRecord } from '#common/publications.ts'
import { getModulesForPage } from '../structure/lookups.ts'
import { makeSpread, setPaginationFromPublication } from '../structure/measures.ts'

export type PageGroup = readonly (PageEntry | false)[]

/** The pages of a publication, with all that it takes to draw them. */
export function usePages(
  publication: () => PublicationRecord,
  /** While changes of the list are under way, it knows more than the publication. */
  pages: () => readonly PageEntry[] = () => publication().pages ?? [],
) {
  const modules_by_page = computed(() => {
    const found = new Map<string | undefined, ModuleRecord[]>()
    for (const module of (publication().$files ?? []) as ModuleRecord[]) {
      const others = found.get(module.page_id)
      if (others) others.push(module)
      else found.set(module.page_id, [module])
    }
    return found
  })
  const modulesOf = (page_id: string) =>
    getModulesForPage({ modules: modules_by_page.value.get(page_id) ?? [], page_id })

  const format = computed(() => {
    const { page_width, page_height, layout_mode } = publication()
    return { page_width, page_height, layout_mode, pagination: setPaginationFromPublication(publication()) }
  })
  const placeOf = (page_id: string) => pages().findIndex(({ id }) => id === page_id)

  const is_spread = computed(() => publication().page_spreads === true)

  return {
    modulesOf,
    placeOf,
    is_spread,
    /** What is seen together: each page alone, or two that face each other, of which one may be missing. */
    groups: computed<readonly PageGroup[]>(() =>
      is_spread.value ? makeSpread({ pages: [...pages()] }) : pages().map((page) => [page]),
    ),

    /** What a page is drawn with. */
    drawn: (page: PageEntry, page_is_left = false) => ({
      ...format.value,
      page_modules: modulesOf(page.id),
      page_color: page.page_color,
      hide_pagination: page.hide_pagination === true,
      page_number: placeOf(page.id),
      page_is_left,
    }),
  }
}

export type Pages = ReturnType<typeof usePages>
