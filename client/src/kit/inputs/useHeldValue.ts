import { computed, nextTick, shallowRef, watch } from 'vue'
import { tellOnce } from '../../core/telling/tell-failure.ts'

export interface HeldValueOptions<T> {
  /** The value as its owner stores it. */
  stored: () => T
  /** Hands a value to its owner. A promise tells until when it is being stored. */
  save: (value: T) => unknown
}

/**
 * The value of an input whose owner stores it. What somebody is changing stays in their hand until it is saved:
 * neither a value that arrives nor the answer to an earlier save replaces it.
 */
export function useHeldValue<T>({ stored, save: handOver }: HeldValueOptions<T>) {
  const value = shallowRef(stored())
  /** What the value was last equal to without anybody's doing. */
  const base = shallowRef(value.value)
  const is_saving = shallowRef(false)
  const is_held = computed(() => value.value !== base.value)
  /** Saved last while another save was under way. */
  let waiting: { value: T } | undefined
  /** Handed over without a promise; each comes back in its time. */
  let on_their_way: T[] = []

  watch(stored, (arrived) => {
    const place = on_their_way.indexOf(arrived)
    on_their_way = on_their_way.slice(place + 1)
    if (is_saving.value || (place !== -1 && on_their_way.length)) return
    if (!is_held.value) value.value = arrived
    base.value = arrived
  })

  /** Shows a value without anybody's having changed it. */
  function show(shown: T) {
    value.value = base.value = shown
  }

  /** One save at a time, so that the last one saved is the last one stored. */
  async function save(chosen: T) {
    value.value = chosen
    waiting = { value: chosen }
    if (is_saving.value) return
    while (waiting) {
      const { value: sent }: { value: T } = waiting
      waiting = undefined
      const answer = handOver(sent)
      if (answer instanceof Promise) await follow(answer, sent)
      else {
        base.value = sent
        if (sent !== stored()) on_their_way.push(sent)
      }
    }
  }

  async function follow(answer: Promise<unknown>, sent: T) {
    is_saving.value = true
    await answer.catch(tellOnce)
    await nextTick() // the stored value comes back through the property
    is_saving.value = false
    if (waiting) return
    base.value = stored()
    if (value.value === sent) value.value = base.value
  }

  return { value, show, save }
}
