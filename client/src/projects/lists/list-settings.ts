/*
 * Remembers in localStorage how each type of folder list was last viewed. The first watcher loads
 * the stored values at once and again when the folder type changes; a watcher per field then
 * writes each later change under the key of the type that is current at that moment.
 */
import { reactive, watch } from 'vue'
import type { FolderType, OrderKey } from './select-folders.ts'

/** How a kind of list was last looked at, on this browser. */
export interface ListSettings {
  view_mode: string
  search_query: string
  order_key: OrderKey
  filter_by_group: string
}

export function useListSettings(folder_type: () => FolderType, default_view_mode: string): ListSettings {
  const settings = reactive<ListSettings>({
    view_mode: default_view_mode,
    search_query: '',
    order_key: '$date_created',
    filter_by_group: '',
  })
  const key = (name: string) => `folders_${name}_${folder_type().toLowerCase()}`

  watch(
    folder_type,
    (type) => {
      // An empty stored text counts as absent, so that the defaults after ?? apply.
      const stored = (name: string) => localStorage.getItem(key(name)) || undefined
      if (type === 'author') settings.order_key = 'alphabetical'
      settings.view_mode = stored('view_mode') ?? default_view_mode
      settings.search_query = stored('search_query') ?? ''
      settings.order_key = (stored('order_key') as OrderKey) ?? settings.order_key
      settings.filter_by_group = stored('filter_by_group') ?? ''
    },
    { immediate: true },
  )
  for (const name of Object.keys(settings) as (keyof ListSettings)[])
    watch(
      () => settings[name],
      (value) => localStorage.setItem(key(name), value),
    )

  return settings
}
