import type { Component } from 'vue'
import type { Template } from '#common/publications.ts'

/**
 * What shows each kind of publication to its readers, in captures and in exported pages, loaded when it is needed.
 * Each gets the `publication`, that of pages also `is_serversidepreview`. Exported pages carry all of them in one
 * script: keep editors out.
 *
 * Captures wait for typefaces and pictures, and for every promise that a reader gives to `awaited`, such as that of
 * its layout.
 */
export const readers: Record<Template | 'captured_map', () => Promise<{ default: Component }>> = {
  story: () => import('./story/StoryTemplate.vue'),
  story_with_sections: () => import('./story/SectionWithPrint.vue'),
  page_by_page: () => import('./pages/PageExport.vue'),
  cartography: () => import('./maps/MapExport.vue'),
  captured_map: () => import('./maps/MapForPrint.vue'),
  edition: () => import('./edition/EditionExport.vue'),
}
