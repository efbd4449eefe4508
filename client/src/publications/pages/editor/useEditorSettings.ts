import { reactive, ref, watch } from 'vue'
import type { ContentPath } from '#common/records.ts'
import { root } from '@/core/root.ts'
import type { GridSettings } from '../page/PageGuides.vue'

const SIDEBAR = 'publication.show_sidebar'

function read(key: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null')
  } catch {
    return null
  }
}

/** What this browser remembers: the grid of each publication, and whether the menu is shown in any of them. */
export function useEditorSettings(publication_path: ContentPath) {
  const grid_key = `publication.page_settings.${publication_path}`
  const grid = reactive<GridSettings>({
    show_grid: false,
    snap_to_grid: false,
    grid_z_index: 'under',
    gridstep_in_mm: 10,
    ...(read(grid_key) as Partial<GridSettings> | null),
  })
  watch(grid, () => localStorage.setItem(grid_key, JSON.stringify(grid)))

  // On a phone it lies over the page, so there it comes when it is called.
  const show_sidebar = ref((read(SIDEBAR) ?? !root.is_mobile_view) !== false)
  watch(show_sidebar, (shown) => localStorage.setItem(SIDEBAR, String(shown)))

  return { grid, show_sidebar }
}
