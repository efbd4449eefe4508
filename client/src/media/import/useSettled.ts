import { onScopeDispose, ref, watch, type Ref } from 'vue'

/** An address as it stands once nobody has typed for a second: what is half typed leads nowhere yet. */
export function useSettled(typed: Ref<string>, { pause = 1000 } = {}) {
  const settled = ref(typed.value)
  const is_waiting = ref(false)
  let timer: ReturnType<typeof setTimeout>

  watch(typed, (text) => {
    clearTimeout(timer)
    is_waiting.value = true
    timer = setTimeout(() => {
      settled.value = text
      is_waiting.value = false
    }, pause)
  })
  onScopeDispose(() => clearTimeout(timer))

  return { settled, is_waiting }
}
