import { computed, watch } from 'vue'
import type { SectionRecord } from '#common/publications.ts'
import { allOf } from '@/map/shapes/drawings.ts'
import { queueOf, readDrawings } from './drawing-queue.ts'

/**
 * The drawings of a view, on which several people may draw at once. An act that can't be stored stays on the map, and
 * is sent again with the next one, or once the connection is back.
 */
export function useDrawings(view: () => SectionRecord | undefined) {
  const path = computed(() => view()?.$path ?? '')
  const queue = computed(() => queueOf(path.value))
  watch(
    [queue, () => view()?.map_geom_features],
    ([queue, map_geom_features]) => (queue.stored = { map_geom_features }),
    { immediate: true },
  )

  const drawings = computed(() => {
    const known = readDrawings(queue.value.stored)
    return allOf(queue.value.steps)(known) ?? known
  })
  const has_failed = computed(() => queue.value.steps.length > 0 && !queue.value.is_saving)

  return {
    drawings,
    has_failed,
    change: (...step: Parameters<typeof queue.value.add>) => queue.value.add(...step),
    retry: () => queue.value.save(),
  }
}
