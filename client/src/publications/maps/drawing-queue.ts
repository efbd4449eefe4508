import { reactive, ref, shallowRef } from 'vue'
import { codeOf } from '#common/errors.ts'
import type { Drawing } from '#common/publications.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { followPath, onePerPath } from '@/core/folders/follow-path.ts'
import { holdPage } from '@/core/page/hold-page.ts'
import { isFinal } from '@/core/telling/missing.ts'
import { tellOnce } from '@/core/telling/tell-failure.ts'
import { changeMeta } from '@/kit/saving/change-meta.ts'
import { allOf, withOwnIds, type DrawingStep } from '@/map/shapes/drawings.ts'

export const readDrawings = ({ map_geom_features }: Fields): readonly Drawing[] =>
  withOwnIds(Array.isArray(map_geom_features) ? map_geom_features : [])

/**
 * What was done on a view and isn't stored yet. It outlasts the screen on which it was made, and goes along with a
 * project that moves.
 */
function createQueue(first_path: ContentPath) {
  const pathNow = followPath(first_path)
  const stored = shallowRef<Fields>({})
  const steps = shallowRef<readonly DrawingStep[]>([])
  const is_saving = ref(false)
  let release: (() => void) | undefined

  function add(step: DrawingStep) {
    steps.value = [...steps.value, step]
    save()
  }

  async function save() {
    if (!steps.value.length || is_saving.value) return
    is_saving.value = true
    release ??= holdPage()
    try {
      while (steps.value.length) await send(steps.value)
    } catch (error) {
      tellOnce(error)
      if (isFinal(codeOf(error))) steps.value = []
    }
    is_saving.value = false
    if (steps.value.length) return
    release()
    release = undefined
  }

  async function send(acts: readonly DrawingStep[]) {
    const step = allOf(acts)
    stored.value = await changeMeta({
      path: pathNow(),
      known: stored.value,
      change(fields) {
        const map_geom_features = step(readDrawings(fields))
        return map_geom_features && { map_geom_features }
      },
      patience: {},
    })
    steps.value = steps.value.slice(acts.length)
  }

  return reactive({ pathNow, stored, steps, is_saving, add, save })
}

export const queueOf = onePerPath(createQueue)
