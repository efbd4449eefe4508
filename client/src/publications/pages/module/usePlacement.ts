import { computed, ref } from 'vue'
import { inTurn } from '#common/in-turn.ts'
import type { ModuleRecord } from '#common/publications.ts'
import { api } from '@/core/api.ts'
import { telling } from '@/core/telling/tell-failure.ts'
import type { Geometry } from '../ddr/geometry.ts'
import { geometryOf } from '../page/module-look.ts'
import { toUnits } from '../units.ts'

/** Where a module lies, in pixels. A gesture shows at once; it goes back when it can't be saved. */
export function usePlacement(module: () => ModuleRecord, magnification: () => number) {
  const unsaved = ref<Partial<Geometry>>({})
  const stored = computed(() => geometryOf(module(), magnification()))
  const shown = computed<Geometry>(() => ({ ...stored.value, ...unsaved.value }))

  const toStored = (place: Geometry): Geometry => ({
    x: toUnits(place.x, magnification()),
    y: toUnits(place.y, magnification()),
    width: toUnits(place.width, magnification()),
    height: toUnits(place.height, magnification()),
    rotation: place.rotation,
  })

  /** Saves what a gesture changed and nothing else: somebody else may have changed the rest meanwhile. */
  async function place(before: Geometry, after: Geometry) {
    const names = (Object.keys(after) as (keyof Geometry)[]).filter((name) => after[name] !== before[name])
    const [from, to] = [toStored(before), toStored(after)]
    if (names.every((name) => from[name] === to[name])) return
    const pick = (place: Geometry): Partial<Geometry> =>
      Object.fromEntries(names.map((name) => [name, place[name]]))

    const new_meta = pick(to)
    const moved = pick(geometryOf({ ...module(), ...new_meta }, magnification()))
    unsaved.value = { ...unsaved.value, ...moved }
    const path = module().$path
    await telling(() => inTurn(path, () => api.updateMeta({ path, new_meta }))).catch(() => {})
    // What a later gesture has moved on is still to be saved.
    const others = Object.entries(unsaved.value).filter(
      ([name, side]) => moved[name as keyof Geometry] !== side,
    )
    unsaved.value = Object.fromEntries(others)
  }

  return { shown, place }
}
