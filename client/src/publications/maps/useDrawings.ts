import { computed } from 'vue'
import { changedList } from '#common/list-changes.ts'
import type { Drawing, SectionRecord } from '#common/publications.ts'
import { queueOf } from './drawing-queue.ts'

/**
 * The drawings of a view, on which several people may draw at once. An act that can't be stored stays on the map, and
 * is sent again with the next one, or once the connection is back.
 */
export function useDrawings(view: () => SectionRecord | undefined) {
  const path = computed(() => view()?.$path ?? '')
  const queue = computed(() => queueOf(path.value))
  const drawings = computed(() => changedList<Drawing>(view()?.map_geom_features, queue.value.changes))
  const has_failed = computed(() => queue.value.changes.length > 0 && !queue.value.is_saving)

  return {
    drawings,
    has_failed,
    change: (...act: Parameters<typeof queue.value.add>) => queue.value.add(...act),
    retry: () => queue.value.save(),
  }
}
