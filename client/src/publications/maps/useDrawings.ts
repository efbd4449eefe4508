import { computed, shallowReactive, shallowRef, watch } from 'vue'
import type { Drawing, SectionRecord } from '#common/publications.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { onHub } from '@/core/hub.ts'
import { holdPage } from '@/core/page/hold-page.ts'
import { changeMeta } from '@/kit/saving/change-meta.ts'
import { tellOnce } from '@/kit/saving/tell-failure.ts'
import { allOf, withOwnIds, type DrawingStep } from '@/map/shapes/drawings.ts'

/** Acts that aren't stored yet, by view: they outlast the screen on which they were made. */
const waiting = shallowReactive(new Map<ContentPath, readonly DrawingStep[]>())
const being_saved = shallowReactive(new Set<ContentPath>())
const releases = new Map<ContentPath, () => void>()

const read = ({ map_geom_features }: Fields): readonly Drawing[] =>
  withOwnIds(Array.isArray(map_geom_features) ? map_geom_features : [])

/**
 * The drawings of a view, on which several people may draw at once. An act that can't be stored stays on the map, and
 * is sent again with the next one, or once the connection is back.
 */
export function useDrawings(view: () => SectionRecord | undefined) {
  const path = computed(() => view()?.$path ?? '')
  const stored = shallowRef<Fields>({})
  watch(
    () => view()?.map_geom_features,
    (map_geom_features) => (stored.value = { map_geom_features }),
    { immediate: true },
  )

  const steps = computed(() => waiting.get(path.value) ?? [])
  const drawings = computed(() => {
    const known = read(stored.value)
    return allOf(steps.value)(known) ?? known
  })
  const has_failed = computed(() => steps.value.length > 0 && !being_saved.has(path.value))

  function change(step: DrawingStep) {
    waiting.set(path.value, [...steps.value, step])
    save()
  }

  async function save() {
    const place = path.value
    if (!waiting.has(place) || being_saved.has(place)) return
    being_saved.add(place)
    if (!releases.has(place)) releases.set(place, holdPage())
    let known = stored.value
    try {
      for (let acts; (acts = waiting.get(place)!).length;) {
        const step = allOf(acts)
        known = await changeMeta({
          path: place,
          known,
          change(fields) {
            const map_geom_features = step(read(fields))
            return map_geom_features && { map_geom_features }
          },
        })
        if (path.value === place) stored.value = known
        waiting.set(place, waiting.get(place)!.slice(acts.length))
      }
      waiting.delete(place)
      releases.get(place)!()
      releases.delete(place)
    } catch (error) {
      tellOnce(error)
    }
    being_saved.delete(place)
  }
  onHub('socketio.connect', save)

  return { drawings, has_failed, change, retry: save }
}
