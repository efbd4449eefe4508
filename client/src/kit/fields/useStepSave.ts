import { computed, shallowRef, watch, type ShallowRef } from 'vue'
import { inTurn } from '#common/in-turn.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { t } from '@/core/i18n/index.ts'
import { toast } from '@/core/toasts.ts'

/** Gives the value after one change, or nothing when there is nothing to change. */
export type Step<T> = (value: T) => T | undefined

export interface StepSaveOptions<T> {
  stored: () => T
  path: () => ContentPath | undefined
  fields: (value: T) => Fields
}

/**
 * For values that are changed in small steps, each saved at once: a table, a list of pins. A step shows before it is
 * stored; quick steps are saved one after the other, each built on the last, and on what others saved meanwhile.
 */
export function useStepSave<T>({ stored, path, fields }: StepSaveOptions<T>) {
  const base = shallowRef(stored()) as ShallowRef<T>
  const steps = shallowRef<Step<T>[]>([])

  watch(stored, (value) => (base.value = value))

  const value = computed(() => steps.value.reduce<T>((value, step) => step(value) ?? value, base.value))
  const saving = computed(() => steps.value.length > 0)

  async function change(step: Step<T>) {
    const place = path()
    if (step(value.value) === undefined) return
    if (place === undefined) return void (base.value = step(value.value)!)
    steps.value = [...steps.value, step]
    await inTurn(place, () => store(place, step))
  }

  async function store(place: ContentPath, step: Step<T>) {
    const next = step(base.value)
    try {
      if (next !== undefined) {
        await api.updateMeta({ path: place, new_meta: fields(next) })
        base.value = next
      }
    } catch {
      toast.error(t('couldntbesaved'))
    }
    steps.value = steps.value.filter((other) => other !== step)
  }

  return { value, saving, change }
}
