import { reactive, shallowRef } from 'vue'
import { codeOf } from '#common/errors.ts'
import type { ContentPath } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { followPath, onePerPath } from '@/core/folders/follow-path.ts'
import { keepSending } from '@/core/page/sending.ts'
import { waitsForLogin } from '@/core/rights.ts'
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
  /** Who drew them. */
  let by: ContentPath | undefined
  const isWaiting = () => changes.value.length > 0
  const { is_running: is_saving, run: save } = keepSending(isWaiting, sendAll)

  function add(act: readonly DrawingChange[]) {
    if (!isWaiting()) by = api.tokenpath.token_path
    changes.value = [...changes.value, ...act]
    save()
  }

  async function sendAll() {
    try {
      while (isWaiting()) await send(changes.value)
    } catch (error) {
      if (waitsForLogin({ by }, error)) return
      tellOnce(error)
      // a full view has room again once somebody removes a drawing
      if (isFinal(codeOf(error)) && codeOf(error) !== 'record_too_long') changes.value = []
    }
  }

  async function send(sent: readonly DrawingChange[]) {
    const path = await pathNow.found()
    await api.changeList({ path, field: 'map_geom_features', changes: sent })
    changes.value = changes.value.slice(sent.length)
  }

  return reactive({ pathNow, changes, is_saving, add, save })
}

export const queueOf = onePerPath(createQueue)
