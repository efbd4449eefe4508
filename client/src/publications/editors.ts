import type { Component } from 'vue'
import type { Template } from '#common/publications.ts'

/**
 * What edits each kind of publication; loaded when one is first opened. Each gets the `publication`, `can_edit` and,
 * but for a plain story, its pane as `pane_infos`, and asks for changes of that pane with `updatePane`.
 */
export const editors: Record<Template, () => Promise<{ default: Component }>> = {
  story: () => import('./story/StoryTemplate.vue'),
  story_with_sections: () => import('./story/StorySectionTemplate.vue'),
  page_by_page: () => import('./pages/PageTemplate.vue'),
  cartography: () => import('./maps/MapTemplate.vue'),
  edition: () => import('./edition/EditionTemplate.vue'),
}
