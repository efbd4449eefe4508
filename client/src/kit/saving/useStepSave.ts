import { computed, shallowRef, watch } from 'vue'
import { inTurn } from '#common/in-turn.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { changeMeta } from './change-meta.ts'
import { holdPage } from '@/core/page/hold-page.ts'
import { tellFailure } from '@/core/telling/tell-failure.ts'

/** Gives the value after one change, or nothing when there is nothing to change. */
export type Step<T> = (value: T) => T | undefined

export interface StepSaveOptions<T> {
  /** Without one, the changes stay on the screen. */
  path: () => ContentPath | undefined
  /** The stored fields that hold the value. */
  stored: () => Fields
  read: (stored: Fields) => T
  write: (value: T) => Fields
}

/**
 * For values that are changed in small steps, each saved at once: a table, a list of pins. A step shows before it is
 * stored; quick steps are saved one after the other, each made from what the last one left and what others saved.
 */
export function useStepSave<T>({ path, stored, read, write }: StepSaveOptions<T>) {
  const base = shallowRef(stored())
  const steps = shallowRef<Step<T>[]>([])

  watch(stored, (fields) => (base.value = fields))

  const value = computed(() => steps.value.reduce<T>((value, step) => step(value) ?? value, read(base.value)))
  const saving = computed(() => steps.value.length > 0)

  /**
   * Resolves with whether the change holds; otherwise people have been told. What `removes` something waits neither for
   * the line nor for changes that do: once it is back, others may have worked there.
   */
  async function change(step: Step<T>, { removes = false } = {}): Promise<boolean> {
    const place = path()
    const next = step(value.value)
    if (next === undefined) return true
    if (place !== undefined) {
      steps.value = [...steps.value, step]
      const save = () => store(place, step, removes)
      // what isn't stored yet goes once it is
      const goes_now = removes && step(read(base.value)) !== undefined
      return (goes_now ? save() : inTurn(place, save)).finally(holdPage())
    }
    base.value = { ...base.value, ...write(next) }
    return true
  }

  async function store(place: ContentPath, step: Step<T>, removes: boolean) {
    let is_stored = true
    const known = base.value
    try {
      const saved = await changeMeta({
        path: place,
        known,
        change(fields) {
          const next = step(read(fields))
          return next === undefined ? undefined : write(next)
        },
        patience: removes ? undefined : {},
      })
      // what has come by itself meanwhile may hold later changes of others
      if (base.value === known) base.value = saved
    } catch (error) {
      is_stored = false
      tellFailure(error)
    }
    steps.value = steps.value.filter((other) => other !== step)
    return is_stored
  }

  return { value, saving, change }
}

/** The part of the options that fits a field which is a list, of names or of records. */
export const listField = <Entry = string>(
  name: () => string | undefined,
  content: () => readonly Entry[] | undefined,
) => ({
  stored: () => ({ [name()!]: content() }),
  read: (stored: Fields) => (stored[name()!] ?? []) as readonly Entry[],
  write: (entries: readonly Entry[]) => ({ [name()!]: entries }),
})
