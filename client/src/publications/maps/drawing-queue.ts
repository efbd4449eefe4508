import { until } from '@vueuse/core'
import { reactive, ref, shallowRef } from 'vue'
import { codeOf } from '#common/errors.ts'
import type { ContentPath } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { followPath, onePerPath } from '@/core/folders/follow-path.ts'
import { holdPage } from '@/core/page/hold-page.ts'
import { saveBeforeReload } from '@/core/page/late.ts'
import { isFinal } from '@/core/telling/missing.ts'
import { tellOnce } from '@/core/telling/tell-failure.ts'
import type { DrawingChange } from '@/map/shapes/drawings.ts'

/**
 * What was done on a view and isn't stored yet. It outlasts the screen on which it was made, and goes along with a
 * project that moves.
 */
function createQueue(first_path: ContentPath) {
  const pathNow = followPath(first_path)
  const changes = shallowRef<readonly DrawingChange[]>([])
  const is_saving = ref(false)
  let release: (() => void) | undefined
  // A busy server takes seconds; one that is out of reach keeps nobody from logging out.
  saveBeforeReload(() => until(is_saving).toBe(false, { timeout: 5000 }))

  function add(act: readonly DrawingChange[]) {
    changes.value = [...changes.value, ...act]
    save()
  }

  async function save() {
    if (!changes.value.length || is_saving.value) return
    is_saving.value = true
    release ??= holdPage()
    try {
      while (changes.value.length) await send(changes.value)
    } catch (error) {
      tellOnce(error)
      // a full view has room again once somebody removes a drawing
      if (isFinal(codeOf(error)) && codeOf(error) !== 'record_too_long') changes.value = []
    }
    is_saving.value = false
    if (changes.value.length) return
    release()
    release = undefined
  }

  async function send(sent: readonly DrawingChange[]) {
    const path = await pathNow.found()
    await api.changeList({ path, field: 'map_geom_features', changes: sent, patience: {} })
    changes.value = changes.value.slice(sent.length)
  }

  return reactive({ pathNow, changes, is_saving, add, save })
}

export const queueOf = onePerPath(createQueue)
